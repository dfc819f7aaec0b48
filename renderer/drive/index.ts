export { CloudTransferTasksDialog } from './transfers/cloud-transfer-tasks-dialog.tsx'

/** A script of its own: the project files need the transfer dialog, but not the page. */
export const loadCloudDrivePage = async () => (await import('./page/cloud-drive-page.tsx')).CloudDrivePage

export const loadLiteratureLibraryPage = async () =>
  (await import('./literature/literature-library-page.tsx')).LiteratureLibraryPage
