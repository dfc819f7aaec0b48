/*
 * Shows when a finished turn ended and how long it took or, while the turn is live, a running
 * elapsed time. `live` picks between two private views, and nothing is drawn while the timestamp
 * that the picked view needs is missing. Both views take the current time from a hook and hold no
 * state themselves.
 */
import type { TurnTiming as Timing } from '../../../common/conversation/index.ts'
import { useMinuteClock, useNow } from '../../base/index.ts'
import { Icon, type IconName } from '../../ui/index.ts'
import { formatMessageTime } from '../items/messages/message-time.ts'
import { formatElapsed } from './durations.ts'

/**
 * A status without an entry gets the general wording and the alert icon in `Ending`.
 */
const endings: Partial<Record<Timing['status'], [string, IconName]>> = {
  completed: ['完成于', 'Check'],
  interrupted: ['停止于', 'Square'],
}

export function TurnTiming({ timing, live = false }: { timing?: Timing; live?: boolean }) {
  if (live) return timing?.startedAt !== undefined && <Elapsed since={timing.startedAt} />
  // Passed again after the spread, since the check narrows only this expression to the number that
  // `Ending` requires.
  return timing?.completedAt !== undefined && <Ending {...timing} completedAt={timing.completedAt} />
}

/** After midnight its time gains the date. */
function Ending({ status, completedAt, durationMs }: Timing & { completedAt: number }) {
  const now = useMinuteClock()
  const [words, icon] = endings[status] ?? ['结束于', 'CircleAlert']
  return (
    <p className="vrd-turn-timing vrd-turn-timing-finished">
      <Icon className="vrd-lane-mark" name={icon} size={14} />
      {words} <time dateTime={new Date(completedAt).toJSON()}>{formatMessageTime(completedAt, now)}</time>
      {durationMs !== undefined && ` · 用时 ${formatElapsed(durationMs)}`}
    </p>
  )
}

function Elapsed({ since }: { since: number }) {
  const now = useNow(true)
  return (
    <p className="vrd-turn-timing vrd-turn-timing-live">
      <Icon className="vrd-lane-mark" name="Clock" size={14} />
      已用时 {formatElapsed(now - since)}
    </p>
  )
}
