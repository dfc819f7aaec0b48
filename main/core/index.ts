export { appDisplayName, builtVariant } from './app-identity.ts'
export { type AppPaths, locateAppPaths } from './app-paths.ts'
export { answerByKind, type KindHandlers } from './bridge/answer-by-kind.ts'
export type { Push, RegisterHandler } from './bridge/channel-types.ts'
export { type BuildInfo, readBuildInfo } from './build-info.ts'
export { createDesktopCore, type DesktopCore } from './desktop-core.ts'
export { errorFingerprint } from './error-fingerprint.ts'
export { fileIdentity } from './file-identity.ts'
export { runApplication } from './lifecycle/application-lifecycle.ts'
export { guardConsolePipes } from './lifecycle/console-guard.ts'
export { stopDesktop } from './lifecycle/quit.ts'
export { UncleanExitMarker } from './lifecycle/unclean-exit-marker.ts'
export { requireWritableFolder } from './lifecycle/writable-folder.ts'
export { logEvent } from './log.ts'
export { DesktopNotices } from './notices/desktop-notices.ts'
export {
  createTraceContext,
  deterministicEventId,
  recordObservation,
  setObservationSink,
  type TraceContext,
} from './observations.ts'
export { RuntimeCheck } from './runtime-integrity/runtime-check.ts'
export { type RuntimeTarget, readRuntimeStatus } from './runtime-integrity/runtime-distribution.ts'
export { listThirdPartyNotices } from './runtime-integrity/third-party-notices.ts'
export { AppSettings, type BrowserAccess } from './settings/app-settings.ts'
export { registerSettingsChannel } from './settings/channels.ts'
export { confirmDefaultPermission } from './settings/permission-confirmation.ts'
export { createDevelopmentSealer } from './storage/development-sealer.ts'
export { LocalStorage } from './storage/local-storage.ts'
export { isDamagedFileError } from './storage/storage-errors.ts'
export { findDiskAdvice } from './storage/storage-failure.ts'
export { runStorageRecovery } from './storage/storage-recovery.ts'
export { stripUpdateArguments } from './storage/update-arguments.ts'
export { createStorageProgressReporter } from './storage-progress-reporter.ts'
export {
  registerClipboardChannel,
  registerLinkChannels,
  registerMcpPathChannels,
  registerProjectPathChannels,
} from './system/channels.ts'
export { downloadPageUrl } from './system/links.ts'
export { appHost, appScheme, rendererUrl } from './window/app-address.ts'
export { registerAppProtocol } from './window/app-protocol.ts'
export { registerWindowChannels } from './window/channels.ts'
export { createMainWindow } from './window/main-window.ts'
export { TrayController } from './window/tray-controller.ts'
export { WindowPreferences } from './window/window-preferences.ts'
