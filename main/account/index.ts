export type { AccountServices } from './account-services.ts'
export { allowBusinessRequest } from './allow-list/allow-business-request.ts'
export type { WindowRequests } from './business/window-requests.ts'
export { registerAccountChannels } from './channels.ts'
export { isSuccessStatus, isUnsupportedStatus, parseJsonBytes } from './http/service-answer.ts'
export { NotificationSettingsCache } from './notifiers/notification-settings-cache.ts'
export { startNotifiers } from './notifiers/start.ts'
export type { QaWorkspaceGuard } from './qa/qa-workspace-guard.ts'
export { startQaExperience, startQaWorkspaceGuard } from './qa/start.ts'
export { modelSettingsOf } from './requests/model-directory.ts'
export { type MemoryModels, parseDirectory } from './requests/model-entries.ts'
export { planMigrationRequest } from './requests/plan-migration-request.ts'
export { remoteControlRequest } from './requests/remote-control-request.ts'
export { DiagnosticsRefusedError } from './requests/report-requests.ts'
export type { AccountClient } from './session/account-client.ts'
export {
  beginAccountRestore,
  followResume,
  startAccountClient,
  startBusinessChannels,
  startModelCatalog,
  startNetwork,
} from './start.ts'
export type { AccountSwitch } from './switching/account-switch.ts'
