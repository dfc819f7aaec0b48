export { startCloudFileCache } from './start.ts'
