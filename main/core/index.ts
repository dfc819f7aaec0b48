export type { AppPaths } from './app-paths.ts'
export { answerByKind, type KindHandlers } from './bridge/answer-by-kind.ts'
export type { Push, RegisterHandler } from './bridge/channel-types.ts'
export { type BuildInfo, readBuildInfo } from './build-info.ts'
export { createDesktopCore, type DesktopCore } from './desktop-core.ts'
export { followDevelopmentServer, requireHandshakeInDevelopment } from './development.ts'
export { errorFingerprint } from './error-fingerprint.ts'
export { fileIdentity } from './file-identity.ts'
export { runApplication } from './lifecycle/application-lifecycle.ts'
export { observeStart } from './lifecycle/observe-start.ts'
export { stopDesktop } from './lifecycle/quit.ts'
export { requireWritableFolder } from './lifecycle/writable-folder.ts'
export { logEvent } from './log.ts'
export { DesktopNotices, type DesktopNoticesDependencies } from './notices/desktop-notices.ts'
export {
  createTraceContext,
  deterministicEventId,
  recordObservation,
  setObservationSink,
} from './observations.ts'
export { type RuntimeStatusDependencies, startRuntimeStatus } from './runtime-integrity/start.ts'
export type { AppSettings, BrowserAccess } from './settings/app-settings.ts'
export { registerSettingsChannel } from './settings/channels.ts'
export { startAppSettings } from './settings/start.ts'
export { registerSnapshot } from './snapshot.ts'
export { developmentKeyPath } from './storage/development-sealer.ts'
export { LocalStorageVault } from './storage/local-storage-vault.ts'
export { findDiskAdvice } from './storage/recovery/storage-failure.ts'
export { expectLocalStorage, openLocalData, removeObsoleteFiles } from './storage/start.ts'
export { isDamagedFileError } from './storage/storage-errors.ts'
export {
  registerClipboardChannel,
  registerLinkChannels,
  registerMcpPathChannels,
  registerProjectPathChannels,
} from './system/channels.ts'
export { rendererUrl } from './window/app-address.ts'
export { registerAppProtocol } from './window/app-protocol.ts'
export { registerWindowChannels } from './window/channels.ts'
export { followScreenLock, loadWindowPreferences, openMainWindow } from './window/start.ts'
