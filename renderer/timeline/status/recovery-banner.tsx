/*
 * Turns a recovery record into what the user sees while a connection comes back: a waiting line, a
 * short-lived confirmation, or an alert card with a retry and a stop button. The phase picks the
 * view, and the card's buttons call the handlers passed in as props.
 */
import type { RecoveryRecord } from '../../../common/conversation/index.ts'
import { useNow } from '../../base/index.ts'
import { Button } from '../../ui/index.ts'
import { StatusLine } from './status-lines.tsx'

interface ConnectionRecoveryBannerProps {
  recovery: RecoveryRecord
  busy?: boolean
  onRetry: () => void
  onStop: () => void
}

const recoveredShownMs = 5000

export function ConnectionRecoveryBanner(props: ConnectionRecoveryBannerProps) {
  const { id, phase, stopConfirmed, confirmedAt = 0 } = props.recovery
  // Must come before the next check, which would otherwise draw the card for a confirmed stop as
  // well.
  if (phase === 'cancelled' && stopConfirmed) return null
  if (phase === 'failed' || phase === 'cancelled') return <NotRecovered {...props} />
  // With `confirmedAt` 10000 the line lasts until 15000. A missing time counts as 0, so `until` is
  // 5000, long past, and nothing is drawn.
  if (phase === 'recovered') return <Recovered id={id} until={confirmedAt + recoveredShownMs} />
  return (
    <StatusLine icon="RefreshCw" data-task-recovery={id}>
      正在恢复连接…
    </StatusLine>
  )
}

function Recovered({ id, until }: { id: string; until: number }) {
  const now = useNow(Date.now() <= until)
  // The later of both readings counts, so a `now` that lags behind the clock can't keep the line
  // up.
  if (Math.max(now, Date.now()) > until) return null
  return (
    <StatusLine icon="Check" data-task-recovery={id}>
      连接已恢复
    </StatusLine>
  )
}

function NotRecovered({ recovery, busy, onRetry, onStop }: ConnectionRecoveryBannerProps) {
  const { id, phase, attempt, stopConfirmed } = recovery
  const isCancelled = phase === 'cancelled'
  return (
    <div className="vrd-recovery-card" role="alert" data-task-recovery={id}>
      <p>{isCancelled ? '停止结果待确认，已有内容已保留。' : '连接暂未恢复，已有内容已保留。'}</p>
      <Button disabled={busy} onClick={onRetry}>
        {stopConfirmed ? '恢复并继续' : '检查状态'}
      </Button>
      <Button disabled={busy} onClick={onStop}>
        停止任务
      </Button>
      <details>
        <summary>详情</summary>
        {stopConfirmed ? '本轮执行已停止。' : '停止请求已记录，确认前不会重新执行。'}
        {isCancelled ? '已取消自动恢复。' : `已尝试恢复 ${attempt} 次。`}
      </details>
    </div>
  )
}
