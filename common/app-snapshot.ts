import type { AccountState } from './account/index.ts'
import type { Edition } from './build.ts'
import type { LocalStorageProgress } from './local-storage-progress.ts'
import type { RuntimeStatus } from './runtime-status.ts'
import type { NoticeState, UpdateState } from './updates/index.ts'

/** All that the window needs for its first page, in one read. */
export interface AppSnapshot {
  edition: Edition
  localStoragePreparing: boolean
  /** Absent in a development profile. */
  localStorageProgress?: LocalStorageProgress
  version: string
  channel: string
  platform: string
  architecture: string
  /** This build isn't cleared for release. */
  candidate: boolean
  libraryAvailable: boolean
  update: UpdateState
  notices: NoticeState
  account: AccountState
  runtime: RuntimeStatus
}
