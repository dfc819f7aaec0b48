/*
 * Connects the announcement centre to the root store, which takes its refreshes and receipts. The
 * key joins account status and revision, so a change in either remounts the centre and drops its
 * local state.
 */
import type { AppSnapshot } from '../../../common/app-snapshot.ts'
import { AnnouncementCentre } from '../../updates/index.ts'
import type { RootStore } from '../root/root-store.ts'

interface AnnouncementsHostProps {
  root: RootStore
  snapshot: AppSnapshot
  deferred: boolean
}

export function AnnouncementsHost({ root, snapshot: { account, notices, update }, deferred }: AnnouncementsHostProps) {
  return (
    <AnnouncementCentre
      key={`${account.status}:${account.revision}`}
      state={notices}
      update={update}
      deferred={deferred}
      onRefresh={() => root.refreshNotices()}
      onEvent={receipt => root.recordNoticeEvent(receipt)}
    />
  )
}
