/*
 * Turns runtime threads into session rows and gives the lists their common order and way of
 * merging. Names and previews are derived here, so that a thread without a name still shows
 * something readable.
 */
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import type { SessionRow } from '../../../common/workbench/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { lastVisibleUserText } from '../../agent/index.ts'
import type { DesktopState } from '../state/desktop-state.ts'

const maxDerivedNameLength = 60

export function threadRow(data: DesktopState, thread: RuntimeThread, archived: boolean): SessionRow {
  // The last visible user text goes before the runtime's preview, and also supplies the name if
  // the thread has none.
  const preview = lastVisibleUserText(data.userMessages[thread.id]) ?? thread.preview ?? ''
  return {
    id: thread.id,
    projectId: thread.projectId,
    name: thread.name || cutText(preview, maxDerivedNameLength) || '未命名会话',
    preview,
    updatedAt: thread.updatedAt ?? 0,
    archived,
    status: thread.status?.type ?? 'idle',
  }
}

export function newestFirst(a: SessionRow, b: SessionRow): number {
  return b.updatedAt - a.updatedAt
}

/** Of two rows with one id, the later counts. */
export function mergeRows(rows: SessionRow[]): SessionRow[] {
  // The map keeps one row for each id. Rows with equal times stay in the order in which their ids
  // first came.
  return [...new Map(rows.map(row => [row.id, row])).values()].sort(newestFirst)
}
