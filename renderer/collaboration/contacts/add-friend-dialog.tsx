/*
 * Asks for a phone number, sends a friend request to it and then confirms it in the same dialog. A
 * submit runs through `attempt`, which supplies the pending state and the error text that the form
 * shows. Success swaps the form for `SentRequest`, and the parent hears of it through `onSent`
 * while the dialog stays open until the user leaves it.
 */
import { type SubmitEvent, useState } from 'react'
import { useAttempt } from '../../base/index.ts'
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  Input,
  Notice,
} from '../../ui/index.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { failedActionText } from '../service/failures.ts'
import { OperationKeys } from '../service/operation-keys.ts'
import '../parts/dialogs.css'

interface AddFriendDialogProps {
  onClose: () => void
  onSent: () => void
  onViewRequests: () => void
}

/** The number isn't checked here: the service knows who is registered. */
export function AddFriendDialog({ onClose, onSent, onViewRequests }: AddFriendDialogProps) {
  const [text, setText] = useState('')
  const [isSent, setSent] = useState(false)
  // One instance for the dialog's whole life, so a retry goes through the same keys as the attempt
  // that failed.
  const [keys] = useState(() => new OperationKeys('friend'))
  const { pending, error, attempt, clearError } = useAttempt('好友申请发送失败，请重试', failedActionText)
  // The same trimmed value enables the button, goes to the service and appears in the
  // confirmation.
  const phone = text.trim()

  function submit(event: SubmitEvent): void {
    event.preventDefault()
    // Spaces alone trim to an empty string, for which no request goes out.
    if (!phone) return
    void attempt(async () => {
      await keys.send(phone, key => CollaborationApi.sendFriendRequest(phone, { key }))
      // A failed send throws before this line, so the form stays with its text and `onSent` isn't
      // called.
      setSent(true)
      onSent()
    })
  }

  const idleLabel = error ? '重试发送' : '发送申请'
  // `open` is constant, so the dialog goes only when the parent stops rendering it. A request to
  // close is ignored while a send is pending, as its result would have nowhere to show.
  return (
    <Dialog open onOpenChange={() => !pending && onClose()}>
      <DialogContent showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>添加好友</DialogTitle>
          <DialogDescription>
            {isSent ? '申请已送达，等待对方接受。' : '通过手机号，与认识的人建立联系。'}
          </DialogDescription>
        </DialogHeader>
        {isSent ? (
          <SentRequest phone={phone} onClose={onClose} onViewRequests={onViewRequests} />
        ) : (
          <form className="collaboration-dialog-form" onSubmit={submit}>
            <Field label="手机号" help="对方接受申请后，将出现在你的联系人中。" error={error}>
              {control => (
                <Input
                  {...control}
                  autoFocus
                  type="tel"
                  autoComplete="tel"
                  placeholder="输入对方已注册的手机号"
                  value={text}
                  disabled={pending}
                  onChange={event => {
                    // An edit also clears the last failure, which turns the button's label back
                    // from 重试发送 to 发送申请.
                    setText(event.target.value)
                    clearError()
                  }}
                />
              )}
            </Field>
            <DialogFooter>
              <Button disabled={pending} onClick={onClose}>
                取消
              </Button>
              <Button type="submit" variant="primary" disabled={!phone} loading={pending}>
                {pending ? '正在发送…' : idleLabel}
              </Button>
            </DialogFooter>
          </form>
        )}
      </DialogContent>
    </Dialog>
  )
}

/**
 * Takes the focus on its first button, because the input that had it is gone with the form.
 */
function SentRequest({ phone, onClose, onViewRequests }: Omit<AddFriendDialogProps, 'onSent'> & { phone: string }) {
  return (
    <>
      <Notice tone="success" icon="CircleCheck">
        <h3>好友申请已发送</h3>
        <p>{phone}</p>
        <p>等待对方确认后，即可开始私聊。</p>
        <small>申请进度可在「消息」中随时查看。</small>
      </Notice>
      <DialogFooter>
        <Button autoFocus onClick={onClose}>
          完成
        </Button>
        <Button variant="primary" onClick={onViewRequests}>
          查看申请
        </Button>
      </DialogFooter>
    </>
  )
}
