export { HomePage } from './home/home-page.tsx'
export { WorkspacePage } from './page/workspace-page.tsx'
