/*
 * Draws the share dialog for one subject. It owns a store for that subject and shows one of two
 * faces from its state: the picker once source and offer are prepared, or a small dialog with the
 * progress, an error to retry, or the records. Asking for the records from the picker switches to
 * the second face, which then stays until the dialog closes.
 */
import { type ShareDialogProps, useOwnedStore, useStableCallback, useStore } from '../../base/index.ts'
import { Dialog, DialogContent, Icon, RetryNotice } from '../../ui/index.ts'
import { DialogBar } from '../parts/dialog-bar.tsx'
import { recentShareRecipients } from '../picker/recipients.ts'
import { SharePickerHost } from '../picker/share-picker.tsx'
import { ShareDialogStore } from './share-dialog-store.ts'
import { ShareRecord } from './share-records.tsx'
import './share-dialog.css'

/** Where every share begins. It is open while it is drawn. */
export function ShareDialog({ onClose, ...subject }: ShareDialogProps) {
  // The key is the subject's content, so a redraw with an equal subject keeps the store and its
  // load, while a different subject gets a new store.
  return <DialogOfSubject key={JSON.stringify(subject)} {...subject} onClose={onClose} />
}

function DialogOfSubject({ onClose, ...subject }: ShareDialogProps) {
  const close = useStableCallback(() => onClose())
  const dialog = useOwnedStore(() => new ShareDialogStore(subject, close))
  const { revision, prepared, recipients, jobs, showsRecords, busy, error } = useStore(dialog)
  // A load sets `prepared` and `revision` together, so the revision is known here.
  if (prepared && !showsRecords) {
    return (
      <SharePickerHost
        {...prepared.offer}
        accountRevision={String(revision)}
        source={prepared.source}
        recipients={recipients}
        recentRecipients={recentShareRecipients(recipients, jobs)}
        onEnqueue={dialog.enqueue}
        onOpenJobs={dialog.showRecords}
        onClose={close}
      />
    )
  }
  // `DialogBar` brings the close button, so the content's own is turned off.
  return (
    <Dialog open onOpenChange={close}>
      <DialogContent className="vrd-share-status" showCloseButton={false}>
        <DialogBar title={showsRecords ? '分享记录' : '准备分享'} onClose={close} />
        <div>
          {error && (
            <RetryNotice disabled={busy} onRetry={() => dialog.load()}>
              {error}
            </RetryNotice>
          )}
          {!error && !showsRecords && (
            <p role="status">
              <Icon name="LoaderCircle" spin />
              {subject.files ? '正在校验文件和读取接收方…' : '正在读取会话和接收方…'}
            </p>
          )}
          {!error && showsRecords && jobs.length === 0 && <p>暂无分享记录</p>}
          {jobs.map(job => (
            <ShareRecord key={job.id} dialog={dialog} job={job} />
          ))}
        </div>
      </DialogContent>
    </Dialog>
  )
}
