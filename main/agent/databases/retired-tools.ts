/*
 * Looks for the retired tool in the state database first and in the rollout file second, and
 * answers with a notice as soon as one of them names it. An error that reaches the outer catch
 * gives the other notice, so a thread whose sources can't be read stays view-only.
 */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '../../../lib/system-error.ts'
import { isNeverStartedThread } from './never-started.ts'
import { readDatabase, stateDatabase } from './read-database.ts'
import { readRolloutMetadata } from './rollout.ts'

const retiredNotice = '此历史会话包含已停用的技能工具，仅可查看记录。请新建会话继续；原记录与待发送消息均已保留。'
const unverifiableNotice = '无法核验此历史会话的工具兼容性，仅可查看记录。请重试或新建会话继续。'

const isRetired = (name: unknown) => name === 'vrd_skill_read'

/** Returns why a thread may only be viewed, or null when it may be resumed. */
export async function checkRetiredHistoryTools(
  home: string,
  threadId: string,
  rolloutPath: string | null | undefined,
): Promise<string | null> {
  try {
    const { tools = [], cwd } = await readRegistration(join(home, stateDatabase), threadId)
    // Comes before the never-started check, so a thread that was registered with the retired tool
    // is held back even if it never ran.
    if (tools.some(isRetired)) return retiredNotice
    // A thread that never ran may have no rollout yet.
    if (typeof cwd === 'string' && (await isNeverStartedThread(home, threadId, cwd))) return null
    return rolloutPath && (await readRolloutMetadata(home, threadId, rolloutPath)).some(isRetired)
      ? retiredNotice
      : null
  } catch {
    return unverifiableNotice
  }
}

async function readRegistration(path: string, threadId: string): Promise<{ tools?: unknown[]; cwd?: unknown }> {
  // Without the database there are no tools and no cwd, which leaves the decision to the rollout.
  if (!(await unlessMissing(stat(path)))) return {}
  return readDatabase(path, query => ({
    tools: query('SELECT name FROM thread_dynamic_tools WHERE thread_id = ?', threadId).map(row => row.name),
    cwd: query('SELECT cwd FROM threads WHERE id = ?', threadId)[0]?.cwd,
  }))
}
