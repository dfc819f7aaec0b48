import type { DriveScope } from '../../../common/drive/index.ts'
import { useStore } from '../../base/index.ts'
import { selectPath } from '../listing/listing-store.ts'
import { mayAddTo } from '../nodes/rights.ts'
import type { DrivePageStore } from './drive-page-store.ts'

/** What decides which controls are offered. */
export interface PageStatus {
  scope: DriveScope
  recycled: boolean
  /** An operation runs. */
  busy: boolean
  /** Busy, or the listing is being read. */
  blocked: boolean
  /** Blocked, or the folder shown is not the user's to write in. */
  writeBlocked: boolean
}

export function useBusy(page: DrivePageStore): boolean {
  return useStore(page.operations, state => state.busyKind !== undefined)
}

export function usePageStatus(page: DrivePageStore): PageStatus {
  const busy = useBusy(page)
  return useStore(page.listing, state => {
    const { scope, recycled, loading } = state
    const blocked = busy || loading
    return { scope, recycled, busy, blocked, writeBlocked: blocked || !mayAddTo(scope, selectPath(state)) }
  })
}
