/*
 * Carries the small text files that register a thread's tools from a source to its copy.
 * `readToolRegistrations` takes them into the fork record, and `giveToolRegistrations` writes them
 * out under the copy's id. `restoreForkTools` runs that second step again for a finished copy,
 * once state and thread agree on where it came from. Texts are checked on the way in and again on
 * the way out.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Fence } from '../../../common/fence.ts'
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { toolRecordFolders } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'
import { type ForkRecord, forkConflict, type ToolRegistrations } from './fork-records.ts'

// The runtime gives a copy its source's tools, so the records that say which they are must go along.

const kinds = Object.values(toolRecordFolders)
const maxRecordLength = 1024

export async function readToolRegistrations(home: string, threadId: string): Promise<ToolRegistrations> {
  const registrations: ToolRegistrations = {}
  for (const kind of kinds) {
    // A missing file leaves its kind out of the result, which is different from a file with empty
    // text.
    const text = await unlessMissing(readFile(pathOf(home, kind, threadId), 'utf8'))
    if (text !== undefined) registrations[kind] = checkedRecord(text)
  }
  return registrations
}

/** Leaves alone what the copy already has, and fails when that is something else. */
export async function giveToolRegistrations(
  context: SessionContext,
  fence: Fence,
  { assets, sourceSessionId }: ForkRecord,
  copyId: string,
): Promise<void> {
  const { home } = context
  // A record without registrations takes them from the source now. They are saved before the first
  // file is written, so a later attempt works from the same texts.
  if (!assets.toolRegistrations) {
    assets.toolRegistrations = await fence.after(readToolRegistrations(home, sourceSessionId))
    await fence.after(context.persist())
  }
  for (const kind of kinds) {
    if (assets.toolRegistrations[kind] === undefined) continue
    const text = checkedRecord(assets.toolRegistrations[kind])
    const path = pathOf(home, kind, copyId)
    const present = await fence.after(unlessMissing(readFile(path, 'utf8')))
    // A second run after a partial one therefore writes only what is missing, and a matching file
    // is left untouched.
    if (present === undefined) await fence.after(writeAtomic(path, text))
    else if (present !== text) throw forkConflict('副本工具注册记录不一致，请重新打开会话。')
  }
}

/** Brings back the records that a finished copy has lost. Any other thread is left as it is. */
export async function restoreForkTools(context: SessionContext, thread: RuntimeThread): Promise<void> {
  const { forkSources, sessionForks } = context.data
  const source = forkSources?.[thread.id]
  const record = source && sessionForks?.[source.operationId]
  // No fork source, no record or an unfinished one: nothing to restore, and no error. The checks
  // below throw, because from there on the thread is known as a finished copy.
  if (!source || record?.status !== 'completed') return
  const hasSameSource = source.sessionId === record.sourceSessionId && thread.forkedFromId === record.sourceSessionId
  const hasSameProject = source.projectId === record.projectId && thread.projectId === record.projectId
  if (record.sessionId !== thread.id || !hasSameSource || !hasSameProject) {
    throw forkConflict('副本工具注册与会话来源不一致。')
  }
  await giveToolRegistrations(context, context.fence('ACCOUNT_CHANGED', '账号已切换。'), record, thread.id)
}

function pathOf(home: string, kind: string, threadId: string): string {
  // The id becomes a file name. With no dot or slash allowed, '../x' is refused and the path stays
  // in the folder of its kind.
  if (!/^[a-zA-Z0-9_-]{1,200}$/.test(threadId)) throw forkConflict('会话工具注册标识无效。')
  return join(home, kind, `${threadId}.txt`)
}

function checkedRecord(text: unknown): string {
  if (!isTextBetween(text, 0, maxRecordLength)) throw forkConflict('会话工具注册记录无效。')
  return text
}
