export {
  type CloudReadRecords,
  type CloudReadTicket,
  isUnreadCloudOutcome,
  matchesCloudReadMark,
  toCloudSidebarSession,
} from './cloud-read-marks.ts'
export { ForkSourceLink } from './fork-source-link.tsx'
export { SessionMenu } from './session-menu.tsx'
export { SessionOperationNotice, SessionOperationsProvider } from './session-operations-provider.tsx'
export { SessionPinMenu } from './session-pin-menu.tsx'
export { type SessionPin, sessionShortcutKey, sessionStatusSignature } from './session-shortcuts.ts'
export { PinnedMark, SessionStatusIcon, SessionStatusTooltip } from './session-status-views.tsx'
export { cloudReadMarksOf, useCloudReadMarkRecords, useCloudSessionReadMarks } from './use-cloud-read-marks.ts'
export { sessionShortcutsOf, useSessionShortcuts, useTrackedSessionShortcut } from './use-session-shortcuts.ts'
