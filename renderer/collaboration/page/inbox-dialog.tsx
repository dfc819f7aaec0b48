/*
 * Shows one of two dialogs, picked by name, and ties its outcome to the messenger: a created group
 * is loaded and selected, and a sent friend request reloads the direct inbox.
 */
import { useMessages } from '../../i18n/index.ts'
import { AddFriendDialog } from '../contacts/add-friend-dialog.tsx'
import { CreateResearchGroupDialog } from '../groups/dialogs/create-research-group-dialog.tsx'
import type { MessengerStore } from './messenger-store.ts'

export type InboxDialogName = 'add-friend' | 'create-group'

interface InboxDialogProps {
  name: InboxDialogName
  messenger: MessengerStore
  onClose: () => void
}

/** The dialogs that the list of conversations opens. */
export function InboxDialog({ name, messenger, onClose }: InboxDialogProps) {
  const { translate } = useMessages('collaboration')
  const showCreated = (groupId: string) =>
    messenger.feedback.attempt(translate('group.loadFailed'), async () => {
      // The group is selected last, so a reload that rejects leaves both the search and the
      // selection as they were.
      await messenger.groups.reloadUnfiltered()
      messenger.setSearch('')
      await messenger.selectGroup(groupId)
    })

  if (name === 'create-group') return <CreateResearchGroupDialog onCreated={showCreated} onClose={onClose} />
  return (
    <AddFriendDialog
      onClose={onClose}
      onSent={() => messenger.direct.reloadInbox()}
      onViewRequests={() => {
        onClose()
        // For notifications, selectInboxEntry doesn't read the id it is given.
        void messenger.selectInboxEntry('notifications', 'inbox')
      }}
    />
  )
}
