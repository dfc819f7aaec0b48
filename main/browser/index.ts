export type { ResearchBrowser } from './research-browser.ts'
export { startBrowser } from './start.ts'
export { startTaskControl } from './task-control/start.ts'
