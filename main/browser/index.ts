export { startBrowser } from './start.ts'
export { startTaskControl } from './task-control/start.ts'
