export type StorageGroup = 'settings' | 'drafts' | 'sessions' | 'account' | 'data'
export type StorageFailureKind = 'timeout' | 'authorization' | 'read' | 'data'

/** How far the opening of the sealed local data has come. */
export interface LocalStorageProgress {
  /** `authorization`: the system is slow to answer, and may be asking the user for permission. */
  phase: 'checking' | 'restoring' | 'authorization' | 'ready' | 'failed'
  /** Of the file at hand; absent while checking. */
  group?: StorageGroup
  completed: number
  /** Null until the files are counted. */
  total: number | null
  /** Only in the phase `failed`. */
  failure?: StorageFailureKind
}

export const initialStorageProgress: LocalStorageProgress = Object.freeze({
  phase: 'checking',
  completed: 0,
  total: null,
})
