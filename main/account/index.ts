export { type AccountServices, createAccountServices } from './account-services.ts'
export { WindowRequests } from './business/window-requests.ts'
export { BusinessChangeFeed } from './changes/business-change-feed.ts'
export {
  registerAccountChannels,
  registerBusinessChannels,
  registerChangeChannels,
  registerModelChannels,
} from './channels.ts'
export { openFirstPartyTransport } from './http/open-first-party-transport.ts'
export { resolveServiceEnvironment } from './http/service-origin.ts'
export { BillingNoticeClaimer } from './notifiers/billing-notice-claimer.ts'
export { CollaborationNotifier } from './notifiers/collaboration-notifier.ts'
export { planMigrationAck, planMigrationRequest } from './requests/plan-migration-request.ts'
export { remoteControlRequest } from './requests/remote-control-request.ts'
export { DiagnosticsRefusedError } from './requests/report-requests.ts'
export type { AccountClient } from './session/account-client.ts'
export { createCredentialStore } from './session/credential-store.ts'
export { AccountSwitch } from './switching/account-switch.ts'
