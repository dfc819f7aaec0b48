/*
 * Counts the lines that a change adds and deletes, going by its diff, and says in `partial` when
 * the diff doesn't bear the counts out. New and deleted files count all lines of their content.
 * Updates are read hunk by hunk: a header tells how many lines to expect, and `takeLine` uses them
 * up one at a time.
 */
import { moveTargetOf } from '../../../common/conversation/index.ts'
import type { FileChange } from '../../../common/runtime/index.ts'

export interface LineCounts {
  added: number
  deleted: number
  /** The counts may miss lines. */
  partial: boolean
}

const hunkHeader = /^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@/
const onlyMoved = /^Moved to: .+$/

export function diffLineCounts(change: FileChange): LineCounts {
  const { kind, diff } = change
  // A NUL character is taken as a sign of binary content, which has no lines to count.
  if (diff.includes('\0')) return { added: 0, deleted: 0, partial: true }
  const lines = diff ? diff.replace(/\n$/, '').split('\n') : []
  // The diff of a new or deleted file is its plain content.
  if (kind.type === 'add') return { added: lines.length, deleted: 0, partial: false }
  if (kind.type === 'delete') return { added: 0, deleted: lines.length, partial: false }
  if (lines.some(line => hunkHeader.test(line))) return countHunks(lines)
  // Without hunks, zero is the full count only for a mere move: an empty diff with a destination,
  // or the lone line "Moved to: …".
  const isPureMove = diff.trim() === '' ? moveTargetOf(change) !== undefined : onlyMoved.test(diff.trim())
  return { added: 0, deleted: 0, partial: !isPureMove }
}

/** Only lines that a header has announced count: a deleted line may well look like the header of a file. */
function countHunks(lines: string[]): LineCounts {
  const counts = { added: 0, deleted: 0, partial: false }
  // Lines still due on each side. "@@ -1,2 +1,3 @@" sets 2 and 3; a context line takes one from
  // both, "-" from the first, "+" from the second.
  let expected = { before: 0, after: 0 }
  const isInHunk = () => expected.before > 0 || expected.after > 0

  for (const line of lines) {
    const header = hunkHeader.exec(line)
    if (header) {
      // A header that comes before the last hunk is used up means that lines are missing.
      counts.partial ||= isInHunk()
      // A header may leave out a count of one: "@@ -4 +4 @@" expects one line on each side.
      expected = { before: Number(header[1] ?? 1), after: Number(header[2] ?? 1) }
    } else if (isInHunk() && !line.startsWith('\\ No newline at end of file')) {
      expected = takeLine(line[0], expected, counts)
    }
  }
  return { ...counts, partial: counts.partial || isInHunk() }
}

function takeLine(sign: string | undefined, { before, after }: { before: number; after: number }, counts: LineCounts) {
  if (sign === ' ' && before > 0 && after > 0) return { before: before - 1, after: after - 1 }
  if (sign === '+' && after > 0) {
    counts.added++
    return { before, after: after - 1 }
  }
  if (sign === '-' && before > 0) {
    counts.deleted++
    return { before: before - 1, after }
  }
  // A line that doesn't fit, also an empty one, ends the hunk; what follows is skipped until the
  // next header.
  counts.partial = true
  return { before: 0, after: 0 }
}
