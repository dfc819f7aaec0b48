export { startFileDragOut } from './drag/start.ts'
export { startCloudFileCache } from './start.ts'
export type { CloudTransferRunner } from './transfers/runner/cloud-transfer-runner.ts'
export { startCloudDrive, startCloudTransfers } from './transfers/start.ts'
