export { CloudTransferTasksDialog } from './transfers/cloud-transfer-tasks-dialog.tsx'
