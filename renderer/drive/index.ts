export { DriveApi } from './nodes/drive-api.ts'
export { type DrivePath, folderIdOf, pathInto, scopes } from './nodes/drive-path.ts'
export { FolderBrowserStore } from './nodes/folder-browser-store.ts'
export { mayAddTo } from './nodes/rights.ts'
export { CloudTransferTasksDialog } from './transfers/cloud-transfer-tasks-dialog.tsx'

/** A script of its own: the project files need the transfer dialog, but not the page. */
export const loadCloudDrivePage = async () => (await import('./page/cloud-drive-page.tsx')).CloudDrivePage

export const loadLiteratureLibraryPage = async () =>
  (await import('./literature/literature-library-page.tsx')).LiteratureLibraryPage
