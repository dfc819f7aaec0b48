/*
 * Lists friends who can be picked for a group, with a search field and a button for further pages.
 * The store owned by the component does the searching and paging, while the component leaves out
 * existing members and hands each remaining friend to the caller's render function. The store does
 * not load by itself: the effect starts the first load.
 */
import { type ReactNode, useEffect } from 'react'
import type { CollaborationFriend, GroupMember } from '../../../../common/collaboration/index.ts'
import { useOwnedStore, useStore } from '../../../base/index.ts'
import { useMessages } from '../../../i18n/index.ts'
import { Button, InlineError, SearchInput } from '../../../ui/index.ts'
import { failedActionText } from '../../service/failures.ts'
import { CandidateStore } from './candidate-store.ts'

interface CandidateListProps {
  /** They are left out. */
  members?: GroupMember[]
  /** An action of the dialog runs. */
  busy?: boolean
  /**
   * Called through `map`, so the element it returns needs its own key, as `PersonChoice` has in
   * the create dialog.
   */
  children: (candidate: CollaborationFriend) => ReactNode
}

/** The user's friends, with their search. */
export function CandidateList({ members = [], busy, children }: CandidateListProps) {
  const { translate } = useMessages('collaboration')
  const store = useOwnedStore(() => new CandidateStore())
  const { search, candidates, cursor, loading, loadingMore, failure } = useStore(store)
  // Members are left out here rather than in the request, so a page can offer fewer people than it
  // brought.
  const memberIds = members.map(member => member.principal_id)
  const offered = candidates.filter(candidate => !memberIds.includes(candidate.principal_id))
  // biome-ignore lint/correctness/useExhaustiveDependencies: with other members the list begins anew.
  useEffect(() => void store.reload(), [store, String(memberIds)])

  return (
    <>
      <SearchInput
        aria-label={translate('group.searchMembers')}
        placeholder={translate('group.searchMembers')}
        value={search}
        onChange={event => store.search(event.target.value)}
        // In a form, Enter would create the group while its members are still being looked for.
        onKeyDown={event => event.key === 'Enter' && event.preventDefault()}
      />
      {failure && <InlineError>{failedActionText(failure, translate('group.candidatesFailed'))}</InlineError>}
      <fieldset className="collaboration-people" aria-label={translate('group.memberCandidates')}>
        {offered.map(children)}
        {loading && <small role="status">{translate('group.loadingCandidates')}</small>}
        {!loading && !failure && offered.length === 0 && <small>{translate('group.noCandidates')}</small>}
        {cursor && (
          <Button variant="ghost" size="sm" disabled={loadingMore || busy} onClick={() => store.loadMore()}>
            {translate(loadingMore ? 'direct.loadingMore' : 'direct.loadMore')}
          </Button>
        )}
      </fieldset>
    </>
  )
}
