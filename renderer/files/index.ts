export type { FileOpenRequest } from './documents/open-tab.ts'
export { FileWorkbench } from './file-workbench.tsx'
