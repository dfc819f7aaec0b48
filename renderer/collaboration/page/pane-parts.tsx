/*
 * Turns the failures of the direct and group stores into texts and shows them, with the
 * messenger's own feedback, above a pane. useListErrors reads the stores, PaneNotices draws what
 * it is given, and EmptyPane joins the two for a pane without a conversation.
 */
import { useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { EmptyState, Notice } from '../../ui/index.ts'
import { LiveStatusNotice } from '../parts/status-notices.tsx'
import { shownFailure } from '../service/failures.ts'
import type { MessengerStore } from './messenger-store.ts'

/**
 * Both results are spread into one object, so their keys must differ: a second 'list' from the
 * groups would hide the direct one.
 */
export function useListErrors({ direct, groups }: MessengerStore) {
  const { translate } = useMessages('collaboration')
  const ofDirect = translate('direct.loadFailed')
  const ofGroups = translate('group.loadFailed')
  return {
    ...useStore(direct, state => ({
      list: shownFailure(state.listFailure, ofDirect),
      search: shownFailure(state.searchFailure, ofDirect),
    })),
    ...useStore(groups, state => ({
      groupList: shownFailure(state.listFailure, ofGroups),
      moreGroups: shownFailure(state.moreFailure, ofGroups),
    })),
  }
}

/** An outage makes every poll fail with the same words, which are shown once. */
export function PaneNotices({ messenger: { feedback }, errors }: { messenger: MessengerStore; errors: string[] }) {
  // The texts serve as React keys below, which therefore relies on the Set having made them
  // unique.
  const { error, status } = useStore(feedback)
  return (
    <>
      {[...new Set([...errors, error])].map(text => (
        <LiveStatusNotice key={text} message={text} />
      ))}
      {status && (
        <Notice flush tone="success" icon="Check" onClose={() => feedback.showStatus('')}>
          {status}
        </Notice>
      )}
    </>
  )
}

export function EmptyPane({ messenger, text }: { messenger: MessengerStore; text: string }) {
  // Of the four texts, the direct inbox's two are shown here.
  const { list, search } = useListErrors(messenger)
  return (
    <div className="vrd-pane">
      <PaneNotices messenger={messenger} errors={[list, search]} />
      <EmptyState icon="MessageCircle" heading={text} />
    </div>
  )
}
