/*
 * Shows how far a batch has got, or why it stopped, with buttons to retry or discard it. It keeps
 * no state: what it shows is read from the batch, and the buttons only call back. A non-empty
 * `error` alone makes it an alert, changes the wording and brings up the retry button.
 */
import { useMessages } from '../../../i18n/index.ts'
import { Button, Notice, NoticeFooter } from '../../../ui/index.ts'
import { type ComposerBatch, showsBatchBar } from './composer-batch.ts'

interface BatchBarProps {
  batch: ComposerBatch
  onRetry: () => void
  onDiscard: () => void
}

export function BatchBar({ batch, onRetry, onDiscard }: BatchBarProps) {
  const { translate } = useMessages('collaboration')
  if (!showsBatchBar(batch)) return null
  // Of three units, a `nextIndex` of 0 gives 1 of 3, and a `nextIndex` of 3 stays at 3 of 3.
  const count = batch.units.length
  // After its last unit a batch lives on until it is saved.
  const place = { index: Math.min(batch.nextIndex + 1, count), count }
  return (
    <Notice role={batch.error ? 'alert' : 'status'} className="collaboration-composer-bar">
      <div>
        {translate(batch.error ? 'composer.batchFailed' : 'composer.batchSending', place)}
        {batch.error && <small>{batch.error}</small>}
      </div>
      <NoticeFooter>
        {batch.error && (
          <Button size="sm" onClick={onRetry}>
            {translate('composer.retry')}
          </Button>
        )}
        <Button variant="ghost" size="sm" onClick={onDiscard}>
          {translate('composer.discardPending')}
        </Button>
      </NoticeFooter>
    </Notice>
  )
}
