/*
 * Lists the members of a group, lets the owner add, remove or promote people, and lets everyone
 * else leave. The buttons for leaving, removing and transferring only put an action into `asked`,
 * which opens the confirmation; `confirm` then sends it. Adding skips that question. Both ways run
 * through one `useAttempt`, so they share a pending flag and an error. The dialog doesn't edit the
 * member list itself: new members appear when the parent passes a new `detail` after `onChanged`.
 */
import { useState } from 'react'
import {
  type CollaborationFriend,
  friendAvatarPath,
  type GroupMember,
  type ResearchGroupDetail,
} from '../../../../common/collaboration/index.ts'
import { useAttempt } from '../../../base/index.ts'
import { useMessages } from '../../../i18n/index.ts'
import { Button, DialogFooter, InlineError } from '../../../ui/index.ts'
import { CollaborationAvatar } from '../../parts/collaboration-avatar.tsx'
import { Confirmation } from '../../parts/confirmation.tsx'
import { CollaborationApi } from '../../service/collaboration-api.ts'
import { failedActionText } from '../../service/failures.ts'
import { CandidateList } from './candidate-list.tsx'
import { GroupDialog } from './group-dialog.tsx'

interface ResearchGroupMembersDialogProps {
  detail: ResearchGroupDetail
  isOwner: boolean
  /** Resolves when `detail` has been read anew, or can't be. */
  onChanged: () => Promise<unknown>
  /**
   * Called in place of `onChanged` once the user has left.
   */
  onLeft: () => void
  onClose: () => void
}

/**
 * Only the actions on somebody else carry a member, so `kind` has to be checked before `member`
 * can be read.
 */
type MemberAction = { kind: 'leave' } | { kind: 'remove' | 'transfer'; member: GroupMember }

/**
 * `as const` keeps the literal message keys, rather than widening them to plain strings.
 */
const questions = {
  leave: 'group.confirmLeave',
  remove: 'group.confirmRemove',
  transfer: 'group.confirmTransfer',
} as const

/**
 * The two calls name the same person by different ids: removal takes the membership, transfer the
 * principal. They can't be swapped.
 */
function send(groupId: string, action: MemberAction): Promise<unknown> {
  if (action.kind === 'leave') return CollaborationApi.leaveResearchGroup(groupId)
  return action.kind === 'remove'
    ? CollaborationApi.removeResearchGroupMember(groupId, action.member.membership_id)
    : CollaborationApi.transferResearchGroupOwner(groupId, action.member.principal_id)
}

export function ResearchGroupMembersDialog(props: ResearchGroupMembersDialogProps) {
  const { detail, isOwner, onChanged, onLeft, onClose } = props
  const { translate } = useMessages('collaboration')
  // Undefined while no question is open. It also decides where an error appears: inside the
  // confirmation when set, at the top of the dialog otherwise.
  const [asked, setAsked] = useState<MemberAction>()
  // The friendship being added, or an empty string. It changes the label of that one button, while
  // `pending` disables them all.
  const [addingId, setAddingId] = useState('')
  const { pending, error, attempt } = useAttempt(translate('group.memberActionFailed'), failedActionText)

  const confirm = (action: MemberAction) =>
    attempt(async () => {
      // If this throws, the steps below are skipped, so the question stays open and can show the
      // error.
      await send(detail.group_id, action)
      if (action.kind === 'leave') onLeft()
      else await onChanged()
      // The question closes only after the group has been read anew, so the old list isn't offered
      // for another action in between.
      setAsked(undefined)
      // Leaving and transferring end the user's role as owner or member, so the dialog closes.
      // After a removal it stays open for further changes.
      if (action.kind !== 'remove') onClose()
    })

  async function add({ friendship_id }: CollaborationFriend): Promise<void> {
    setAddingId(friendship_id)
    // Reading the group anew is part of the attempt, so the buttons aren't released as soon as the
    // friend is added but after `onChanged` has resolved too.
    await attempt(() => CollaborationApi.addResearchGroupMember(detail.group_id, friendship_id).then(onChanged))
    setAddingId('')
  }

  const description = translate('group.memberCount', { count: detail.member_count ?? 0 })
  return (
    <GroupDialog wide title={translate('group.members')} description={description} onClose={onClose}>
      {error && !asked && <InlineError>{error}</InlineError>}
      <ul className="collaboration-people" aria-label={translate('group.memberList')}>
        {detail.members.map(member => (
          <MemberRow key={member.membership_id} member={member} onAction={isOwner ? setAsked : undefined} />
        ))}
      </ul>
      {isOwner ? (
        <section className="collaboration-dialog-section">
          <h3>{translate('group.addMember')}</h3>
          <CandidateList members={detail.members} busy={pending}>
            {friend => (
              <div key={friend.friendship_id}>
                <Person
                  name={friend.display_name}
                  avatarPath={friend.avatar_path || friendAvatarPath(friend.principal_id, friend.friendship_id)}
                />
                <Button size="sm" disabled={pending} onClick={() => add(friend)}>
                  {translate(addingId === friend.friendship_id ? 'group.adding' : 'group.add')}
                </Button>
              </div>
            )}
          </CandidateList>
        </section>
      ) : (
        <DialogFooter>
          <Button variant="danger" onClick={() => setAsked({ kind: 'leave' })}>
            {translate('group.leave')}
          </Button>
        </DialogFooter>
      )}
      {asked && (
        <Confirmation
          running={pending}
          error={error}
          question={translate(questions[asked.kind], {
            name: asked.kind === 'leave' ? '' : asked.member.display_name,
          })}
          cancelLabel={translate('group.cancel')}
          confirmLabel={translate(pending ? 'group.processing' : 'group.confirm')}
          onConfirm={() => confirm(asked)}
          onCancel={() => setAsked(undefined)}
        >
          {translate('group.confirmNotice')}
        </Confirmation>
      )}
    </GroupDialog>
  )
}

/**
 * Without `onAction` the row is read-only, which is how people other than the owner get it. The
 * owner's own row has no buttons either, so ownership must be transferred to another member first.
 */
function MemberRow({ member, onAction }: { member: GroupMember; onAction?: (action: MemberAction) => void }) {
  const { translate } = useMessages('collaboration')
  const isOwner = member.role === 'owner'
  return (
    <li>
      <Person name={member.display_name} avatarPath={member.avatar_path} />
      <span className="vrd-badge" data-tone={isOwner ? 'brand' : undefined}>
        {translate(isOwner ? 'group.owner' : 'group.member')}
      </span>
      {onAction && !isOwner && (
        <>
          <Button variant="ghost" size="sm" onClick={() => onAction({ kind: 'transfer', member })}>
            {translate('group.transferOwner')}
          </Button>
          <Button variant="ghost" size="sm" onClick={() => onAction({ kind: 'remove', member })}>
            {translate('group.removeMember')}
          </Button>
        </>
      )}
    </li>
  )
}

/**
 * Returns a fragment, so the caller supplies the element around it: a list item for members, a
 * `div` for candidates.
 */
function Person({ name, avatarPath }: { name: string; avatarPath?: string | null }) {
  return (
    <>
      <CollaborationAvatar compact name={name} avatarPath={avatarPath} />
      <span className="collaboration-person-name">{name}</span>
    </>
  )
}
