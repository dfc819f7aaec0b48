/*
 * Offers to remove a friend behind a confirmation. The button only opens the dialog. Confirming
 * there lets the composer save its draft, asks the service for the deletion and then tells the
 * owner. The dialog is mounted only while it is open, so what it holds starts afresh with each
 * opening.
 */
import { useState } from 'react'
import { useAttempt } from '../../../base/index.ts'
import { Button } from '../../../ui/index.ts'
import { Confirmation } from '../../parts/confirmation.tsx'
import { CollaborationApi } from '../../service/collaboration-api.ts'
import { actionFailedText } from '../../service/failures.ts'
import { collaborationKey } from '../../service/requests.ts'

export interface Friendship {
  friendshipId: string
  /** A draft, or a batch that isn't sent yet. */
  hasDraft: () => boolean
  /** Pauses the composer and saves its draft. */
  onBeforeRemove: () => Promise<void> | undefined
  onRemove: () => void
}

interface DeleteFriendProps extends Friendship {
  name: string
}

export function DeleteFriend(props: DeleteFriendProps) {
  const [isAsking, setAsking] = useState(false)
  return (
    <>
      <Button variant="danger" onClick={() => setAsking(true)}>
        删除好友
      </Button>
      {isAsking && <DeleteConfirmation {...props} onClose={() => setAsking(false)} />}
    </>
  )
}

function DeleteConfirmation(props: DeleteFriendProps & { onClose: () => void }) {
  const { name, friendshipId, hasDraft, onBeforeRemove, onRemove, onClose } = props
  // Made once per opening, so a second try after a failure sends the same key again.
  const [key] = useState(() => collaborationKey('delete-friend'))
  const { pending, error, attempt } = useAttempt(actionFailedText)

  // A rejected step ends the sequence: nothing is deleted if onBeforeRemove fails, and if the
  // service fails neither callback runs, so the dialog stays open.
  async function remove(): Promise<void> {
    await onBeforeRemove()
    await CollaborationApi.deleteFriend(friendshipId, key)
    onRemove()
    onClose()
  }

  return (
    <Confirmation
      label="确认删除好友"
      question={`删除好友「${name}」？`}
      cancelLabel="取消"
      confirmLabel="确认删除好友"
      running={pending}
      error={error}
      onConfirm={() => attempt(remove)}
      onCancel={onClose}
    >
      将停止当前私聊及在线文件、Pin 和历史访问。既有记录和发送回执保留，不会退出共有群。
      {hasDraft() && (
        <>
          <br />
          当前存在草稿或发送批次。确认后停止未提交单元，已获回执的消息不会撤回。
        </>
      )}
    </Confirmation>
  )
}
