/*
 * Shows the shares still under way to one conversation, each as a card, and lets the user retry or
 * ignore one that isn't running. The store does the polling; this component gives it a host,
 * through which it asks which messages are shown and hands over those that have just arrived.
 */
import { type ShareOutboxCardProps, useOwnedStore, useStableCallback, useStore } from '../../base/index.ts'
import { Button, Card, Icon, InlineError } from '../../ui/index.ts'
import { CardFace } from '../parts/card-face.tsx'
import { isUnderWay, OutboxStore, type OutgoingShare } from './outbox-store.ts'
import './outbox.css'

/** At the foot of a conversation: the shares that are still on their way to it. */
export function ShareOutboxCard(props: ShareOutboxCardProps) {
  // The key gives each conversation its own store, so no share or error is carried over to the
  // next.
  return props.targetId ? <Outbox key={`${props.kind}:${props.targetId}`} {...props} /> : null
}

function Outbox({ kind, targetId, messageIds, onConfirmed }: ShareOutboxCardProps) {
  // The store keeps the host it was created with, so these callbacks must stay the same functions
  // and still see the current `messageIds`.
  const host = {
    isShown: useStableCallback((id: string) => messageIds.includes(id)),
    onConfirmed: useStableCallback((ids: string[], signal: AbortSignal) => onConfirmed?.(ids, signal)),
  }
  const outbox = useOwnedStore(() => new OutboxStore({ kind, id: targetId }, host))
  const { shares, error } = useStore(outbox)
  return (
    <>
      {shares.filter(isUnderWay).map(share => (
        <Outgoing key={share.job.id} outbox={outbox} {...share} />
      ))}
      {error && <InlineError className="vrd-share-outbox-error">{error}</InlineError>}
    </>
  )
}

function Outgoing({ outbox, job, target }: OutgoingShare & { outbox: OutboxStore }) {
  // Any other status is drawn as stopped, with both buttons; a missing or empty target error falls
  // back to the paused text.
  const isRunning = job.status === 'running'
  return (
    <div className="vrd-share-outgoing">
      <Card className="vrd-share-card">
        <CardFace title={job.title}>
          <small role="status" data-tone={isRunning ? 'muted' : 'danger'}>
            <Icon name={isRunning ? 'LoaderCircle' : 'CircleAlert'} size={14} spin={isRunning} />
            {isRunning ? '正在发送…' : target.error || '发送已暂停'}
          </small>
        </CardFace>
      </Card>
      {!isRunning && (
        <footer>
          <Button size="sm" onClick={() => outbox.retry(job.id)}>
            重试发送
          </Button>
          <Button
            variant="ghost"
            size="sm"
            title="不再跟踪这次分享；已送达的消息不会撤回"
            onClick={() => outbox.ignore(job.id)}
          >
            忽略
          </Button>
        </footer>
      )}
    </div>
  )
}
