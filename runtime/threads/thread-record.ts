/*
 * Turns a stored thread into the record that clients see, joining its row with the running turn,
 * the rollout path and the connection's flags. The record is put together anew at each call, so
 * its status follows the store. The variant with turns builds on the plain one and reads the items
 * of every turn as well.
 */
import type { RuntimeThread } from '../../common/runtime/index.ts'
import type { Core } from '../core.ts'
import { toSeconds } from '../store/seconds.ts'
import type { StoredThread } from '../store/threads.ts'

export function recordOf({ store, connection }: Core, thread: StoredThread): RuntimeThread {
  const { id, parentThreadId, agentPath, settings } = thread
  const activeTurnId = store.turns.running(id)?.turnId ?? null
  // A sub-agent takes its parent's id as sessionId, and it is reported as subAgent only when it
  // has an agentPath too.
  return {
    id,
    projectId: thread.projectId,
    cwd: thread.cwd,
    path: store.rollouts.pathOf(id),
    name: thread.name ?? '',
    preview: thread.preview,
    createdAt: toSeconds(thread.createdAtMs),
    updatedAt: toSeconds(thread.updatedAtMs),
    archived: thread.archived,
    status: { type: activeTurnId ? 'active' : 'idle', activeFlags: connection.flagsOf(id) },
    activeTurnId,
    parentThreadId,
    forkedFromId: thread.forkedFromId,
    sessionId: parentThreadId ?? id,
    ephemeral: false,
    historyMode: 'paginated',
    source:
      parentThreadId && agentPath
        ? { subAgent: { thread_spawn: { parent_thread_id: parentThreadId, depth: 1, agent_path: agentPath } } }
        : 'appServer',
    model: settings.model,
    reasoningEffort: settings.effort,
  }
}

export function recordWithTurnsOf(core: Core, thread: StoredThread): RuntimeThread {
  const { turns, items } = core.store
  return {
    ...recordOf(core, thread),
    turns: turns.all(thread.id).map(({ record }) => ({ ...record, items: [...items.walk(thread.id, record.id)] })),
  }
}
