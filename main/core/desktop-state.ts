import { developmentProfile, isEnterpriseEdition } from '../../common/build.ts'
import { initialStorageProgress } from '../../common/local-storage-progress.ts'
import { initialRuntimeStatus } from '../../common/runtime-status.ts'
import { initialNoticeState, initialUpdateState } from '../../common/updates/index.ts'

/** Where the process stands. The gate reads it before every request, and the snapshot shows it to the window. */
export class DesktopState {
  /** Set before the services begin to stop, so that no request starts meanwhile. */
  quitting = false
  updating = false
  restoringAccount = !isEnterpriseEdition
  localStoragePreparing = !developmentProfile
  localStorageProgress = initialStorageProgress
  runtimeStatus = initialRuntimeStatus
  update = initialUpdateState
  notices = initialNoticeState

  get isShuttingDown(): boolean {
    return this.quitting || this.updating
  }
}
