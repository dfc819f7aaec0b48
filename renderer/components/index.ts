export type { AppOpenRequest, AppTabId } from './apps/app-catalog.ts'
export { OfficeComponentPrompt } from './office/office-component-prompt.tsx'
export { OfficeComponentToast } from './office/office-component-toast.tsx'

/**
 * The import runs at the call, so the workspace and its styles are not loaded merely by importing
 * this index.
 */
export const loadAppTabsWorkspace = async () => (await import('./apps/app-tabs-workspace.tsx')).AppTabsWorkspace

export const loadLocalMcpDialog = async () => (await import('./mcp/local-mcp-dialog.tsx')).LocalMcpDialog
