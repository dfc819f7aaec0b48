/*
 * Draws one earlier share with its recipients, their delivery states and the actions still open to
 * it. Actions go through the dialog's store, whose `busy` disables the buttons of all records at
 * once, and the listing it reads afterwards brings the new state.
 */
import { isSettled, recipientKey, type ShareJobSummary, type ShareTargetStatus } from '../../../common/sharing/index.ts'
import { useStore } from '../../base/index.ts'
import { Button } from '../../ui/index.ts'
import { formatShareTime } from '../parts/formats.ts'
import { findRecipient } from '../picker/review-choices.ts'
import type { RecordAction, ShareDialogStore } from './share-dialog-store.ts'

/**
 * Typed by the whole status union, so a new status won't compile until it has a label.
 */
const deliveryStateLabels: Record<ShareTargetStatus, string> = {
  pending: '待发送',
  confirmed: '已发送',
  unknown: '结果未确认',
  failed: '失败',
  cancelled: '已取消',
}

export function ShareRecord({ dialog, job }: { dialog: ShareDialogStore; job: ShareJobSummary }) {
  const { recipients, busy } = useStore(dialog)
  const button = (action: RecordAction, label: string) => (
    <Button size="sm" disabled={busy} onClick={() => dialog.act(action, job.id)}>
      {label}
    </Button>
  )
  return (
    <article className="vrd-share-record">
      <header>
        <b>{job.title}</b>
        <small>{formatShareTime(job.createdAt)}</small>
      </header>
      {job.targets.map(target => {
        const key = recipientKey(target)
        // Recipients are empty when the dialog was opened straight at the records; the label of
        // the kind then stands in for the name.
        const name = findRecipient(recipients, key)?.name ?? (target.kind === 'friend' ? '好友' : '研究群')
        return (
          <p key={key}>
            {`${name} · ${deliveryStateLabels[target.status]}`}
            {target.error && <small>{target.error}</small>}
          </p>
        )
      })}
      <footer>
        {button('reconcile', '刷新状态')}
        {!isSettled(job) && button('enqueue-resume', '继续发送')}
        {!isSettled(job) && button('cancel', '取消剩余')}
      </footer>
    </article>
  )
}
