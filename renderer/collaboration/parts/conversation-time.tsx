/*
 * Shows a timestamp in short form relative to the caller's `now`, with the full form as its
 * tooltip.
 */
import { formatCollaborationTime, formatFullCollaborationTime } from './times.ts'

export function ConversationTime({ value, now, className }: { value: string; now: number; className?: string }) {
  return (
    <time className={className} dateTime={value} title={formatFullCollaborationTime(value)}>
      {formatCollaborationTime(value, { now })}
    </time>
  )
}
