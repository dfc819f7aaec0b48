export { askDesktop, askDesktopOrThrow } from './ask-desktop.ts'
export * from './chrome/index.ts'
export { dataUrlOf } from './data-url-of.ts'
export { DeviceStore, useDeviceState } from './device-store.ts'
export { ExternalFileDragSource } from './drag/external-file-drag-source.tsx'
export { carriesFiles, useFileDrag } from './drag/use-file-drag.ts'
export { ChargeFailureNote } from './failures/charge-failure-note.tsx'
export { ErrorReportNotice } from './failures/error-report-notice.tsx'
export { RenderErrorBoundary } from './failures/render-error-boundary.tsx'
export { isOnline } from './is-online.ts'
export * from './layout/index.ts'
export { useDefaultEffort, useSettingsSwitch } from './live-settings.ts'
export { type AppGuard, type RegisterAppGuard, useAppGuard } from './navigation/app-guard.ts'
export {
  announceFileDraftNavigation,
  clearFileDraftNavigation,
  readFileDraftNavigation,
} from './navigation/file-draft-navigation.ts'
export type { RouteLocation, RouteState, WorkspaceRequest } from './navigation/memory-router.ts'
export type { Navigate, Navigation } from './navigation/navigation.ts'
export { forgetPlanJump, readPlanJump } from './navigation/plan-jump.ts'
export { handOverTask, takeHandedOverTask } from './navigation/task-handover.ts'
export { prepareTaskNavigation, registerTaskNavigationPreparer } from './navigation/task-navigation.ts'
export {
  registerLeaveGuard,
  useGuardedNavigate,
  useLocation,
  windowNavigation,
} from './navigation/window-navigation.ts'
export { offerDownload } from './offer-download.ts'
export { PagedListSentinel } from './paging/paged-list-sentinel.tsx'
export * from './profile/index.ts'
export { withReadTimeout } from './read-timeout.ts'
export * from './reading/index.ts'
export * from './requests/index.ts'
export * from './sessions/index.ts'
export * from './share-views.ts'
export * from './store/index.ts'
export { storeLocally } from './store-locally.ts'
export * from './tasks/index.ts'
export { useAfterFirstFrame } from './use-after-first-frame.ts'
export { useAttempt } from './use-attempt.ts'
export { useCopy } from './use-copy.ts'
export { useFocusAfterRemoval } from './use-focus-after-removal.ts'
export { useFocusReturn } from './use-focus-return.ts'
export { useMinuteClock, useNow } from './use-now.ts'
export { useStableCallback } from './use-stable-callback.ts'
export { useWasActive } from './use-was-active.ts'
export { onWindowEvent, raiseWindowEvent } from './window-events.ts'
