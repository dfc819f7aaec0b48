/*
 * Turns line counts into a badge such as "+3* -1*", where the star marks counts that may miss
 * lines, and into the sentence that names it for screen readers.
 */
import type { LineCounts } from './line-counts.ts'

export function lineCountText({ added, deleted, partial }: LineCounts): string {
  return `新增 ${added} 行，删除 ${deleted} 行${partial ? '，记录不完整' : ''}`
}

export function LineCountBadge({ value }: { value: LineCounts }) {
  const star = value.partial ? '*' : ''
  return (
    <span className="vrd-live-change-lines" role="img" aria-label={lineCountText(value)}>
      <span className="vrd-live-change-added">{`+${value.added}${star}`}</span>
      <span className="vrd-live-change-deleted">{`-${value.deleted}${star}`}</span>
    </span>
  )
}
