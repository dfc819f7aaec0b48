export { acknowledgeUpdate, openInstallTransaction, recoverInstallation } from './install/start.ts'
export { scheduleUpdates } from './updater/schedule.ts'
export { startUpdater } from './updater/start.ts'
export type { Updater } from './updater/updater.ts'
