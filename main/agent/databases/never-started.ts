import { stat } from 'node:fs/promises'
import { isAbsolute, join, toNamespacedPath } from 'node:path'
import { unlessMissing } from '../../../lib/system-error.ts'
import { historyDatabase, readDatabase, stateDatabase } from './read-database.ts'

const unusedThread = `
  SELECT cwd FROM threads
  WHERE id = ? AND history_mode = 'paginated' AND has_user_event = 0 AND tokens_used = 0
    AND first_user_message = '' AND originator = 'virelo_desktop'`

const tracesOfUse = [
  'SELECT 1 FROM thread_turns WHERE thread_id = ? LIMIT 1',
  'SELECT 1 FROM thread_items WHERE thread_id = ? LIMIT 1',
  `SELECT 1 FROM thread_history_projection_state
   WHERE thread_id = ? AND (next_rollout_byte_offset > 0 OR next_rollout_ordinal > 0)`,
]

/** Whether we made the thread for this folder and nothing ever happened in it. In doubt it is not: it may be deleted. */
export async function isNeverStartedThread(home: string, threadId: string, workspace: string): Promise<boolean> {
  try {
    const [thread] = await readDatabase(join(home, stateDatabase), query => query(unusedThread, threadId))
    if (typeof thread?.cwd !== 'string' || !isSamePath(thread.cwd, workspace)) return false
    const history = join(home, historyDatabase)
    if (!(await unlessMissing(stat(history)))) return true
    return await readDatabase(history, query => tracesOfUse.every(sql => query(sql, threadId).length === 0))
  } catch {
    return false
  }
}

/** Windows has a second, extended spelling of every absolute path. */
function isSamePath(a: string, b: string): boolean {
  return a === b || (isAbsolute(a) && isAbsolute(b) && toNamespacedPath(a) === toNamespacedPath(b))
}
