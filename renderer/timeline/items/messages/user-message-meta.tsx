/*
 * Draws the row that goes with a user message: a button that copies its text, a notice when
 * copying failed, and the time of sending if there is one.
 */
import { useCopy, useMinuteClock } from '../../../base/index.ts'
import { Button } from '../../../ui/index.ts'
import { formatMessageTime } from './message-time.ts'

export function UserMessageMeta({ text, sentAt }: { text: string; sentAt?: number }) {
  const { copied, failure, copy } = useCopy({ copiedMs: 2000 })
  // Whitespace alone counts as nothing to copy and disables the button, yet a click copies the
  // text untrimmed.
  const isBlank = !text.trim()
  return (
    <div className="vrd-user-message-meta">
      {failure !== undefined && <span role="status">复制失败，请重试</span>}
      <Button
        variant="ghost"
        size="sm"
        aria-label="复制用户消息"
        title={isBlank ? '没有可复制的文字' : '复制完整消息'}
        disabled={isBlank}
        onClick={() => copy(text)}
      >
        {copied ? '已复制' : '复制'}
      </Button>
      {sentAt !== undefined && <SentTime time={sentAt} />}
    </div>
  )
}

/** After midnight it gains its date. */
function SentTime({ time }: { time: number }) {
  // The clock hook has to run before the early return below, so that hooks are called in the same
  // order on each render.
  const shown = formatMessageTime(time, useMinuteClock())
  if (!shown) return null
  const date = new Date(time)
  return (
    <time dateTime={date.toISOString()} title={date.toLocaleString()}>
      {shown}
    </time>
  )
}
