export { startSharing } from './start.ts'
