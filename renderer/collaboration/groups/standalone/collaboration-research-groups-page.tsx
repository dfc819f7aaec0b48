/*
 * Lays out a page for the groups alone: a searchable list on one side, and on the other the chosen
 * group or a prompt to choose one. The page owns a MessengerStore and gives it to both sides, so a
 * choice reaches the pane through the store's `groupId` and not through callbacks. It also runs
 * what the list depends on, namely the polling and the reading of pins.
 */
import { useEffect, useState } from 'react'
import type { CollaborationBootstrap } from '../../../../common/collaboration/index.ts'
import { useOwnedStore, useStore } from '../../../base/index.ts'
import { useMessages } from '../../../i18n/index.ts'
import { EmptyState, IconButton, SearchInput } from '../../../ui/index.ts'
import { ConversationPaneResizer } from '../../inbox/conversation-pane-resizer.tsx'
import { InboxDialog } from '../../page/inbox-dialog.tsx'
import type { Workspace } from '../../page/inbox-selection.ts'
import { MessengerStore } from '../../page/messenger-store.ts'
import { PaneNotices, useListErrors } from '../../page/pane-parts.tsx'
import { useConversationPins } from '../../service/pins.ts'
import { GroupChatPane } from '../group-chat-pane.tsx'
import { CollaborationTabs } from './collaboration-tabs.tsx'
import { GroupList } from './group-list.tsx'
import './standalone.css'

interface ResearchGroupsPageProps {
  bootstrap: CollaborationBootstrap
  accountRevision: number
  onSelectWorkspace: (workspace: Workspace) => void
}

/** The groups alone, with a list of their own. The desktop shows them in the messenger's one list instead. */
export function CollaborationResearchGroupsPage(props: ResearchGroupsPageProps) {
  const { bootstrap, accountRevision: revision, onSelectWorkspace } = props
  const { translate } = useMessages('collaboration')
  // The page has no route request among its props, so there is nothing to clear and the callback
  // is empty.
  const messenger = useOwnedStore(() => new MessengerStore({ revision, translate, clearRouteRequest() {} }))
  // The id is also the `key` of the pane, so choosing another group mounts a new one and the
  // composer can't carry over. Only one pane exists at a time, which is why it is given as active
  // throughout.
  const { groupId, search } = useStore(messenger)
  const groupIds = useStore(messenger.groups, ({ groups }) => groups.map(group => group.group_id))
  const [isCreating, setCreating] = useState(false)
  // `watch` returns the function that stops polling, and React calls it as the effect's cleanup.
  // Without this effect the list would stay in its first, loading state.
  useEffect(() => messenger.groups.watch(), [messenger])
  // Pins are read apart from the groups, for the ids now listed, and are handed to the messenger
  // to be put into the entries.
  useConversationPins('group', groupIds, true, pins => messenger.takePins('group', pins))

  return (
    <section className="vrd-split" aria-label={translate('group.messengerLabel')}>
      <div className="vrd-pane collaboration-list">
        <header className="vrd-bar">
          <h2>{translate('title')}</h2>
          <span className="vrd-spacer" />
          <CollaborationTabs bootstrap={bootstrap} active="groups" onSelect={onSelectWorkspace} />
          <IconButton icon="Plus" label={translate('group.create')} onClick={() => setCreating(true)} />
        </header>
        <div className="vrd-bar">
          <SearchInput
            aria-label={translate('group.search')}
            placeholder={translate('group.search')}
            value={search}
            onChange={event => messenger.setSearch(event.target.value)}
          />
        </div>
        <GroupList messenger={messenger} />
      </div>
      <ConversationPaneResizer />
      {groupId ? (
        <GroupChatPane key={groupId} messenger={messenger} model={bootstrap} id={groupId} active />
      ) : (
        <NoGroupPane messenger={messenger} />
      )}
      {isCreating && <InboxDialog name="create-group" messenger={messenger} onClose={() => setCreating(false)} />}
    </section>
  )
}

/**
 * Takes the place of the chat pane while no group is chosen. It has to show the list's errors
 * itself, since the chat pane that otherwise shows them isn't mounted.
 */
function NoGroupPane({ messenger }: { messenger: MessengerStore }) {
  const { translate } = useMessages('collaboration')
  const { groupList, moreGroups } = useListErrors(messenger)
  // Also true while a new search is waiting for its answer, so the heading changes to the loading
  // text then too.
  const loading = useStore(messenger.groups, state => state.loading)
  return (
    <div className="vrd-pane">
      <PaneNotices messenger={messenger} errors={[groupList, moreGroups]} />
      <EmptyState icon="Users" heading={translate(loading ? 'group.loading' : 'group.choose')} />
      <section className="collaboration-read-only" aria-label={translate('group.readOnly')}>
        {translate('group.chooseToWrite')}
      </section>
    </div>
  )
}
