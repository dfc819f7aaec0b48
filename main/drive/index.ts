export { startFileDragOut } from './drag/start.ts'
export { startCloudFileCache } from './start.ts'
