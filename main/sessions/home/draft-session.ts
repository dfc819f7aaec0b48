/*
 * Writes a new session straight into the shared data: a list row, an agent policy, a draft text
 * and a composer queue, all under one id. Nothing here waits or saves, so the caller must persist
 * afterwards.
 */
import type { AgentPolicy } from '../../../common/settings/index.ts'
import { type ComposerQueue, emptySessionDraft } from '../../../common/workbench/index.ts'
import { newSessionName } from '../queue/adopt-thread.ts'
import type { QueueHost } from '../queue/queue-host.ts'

interface DraftSession {
  projectId: string
  policy: AgentPolicy
  queue: ComposerQueue
  text?: string
  id?: string
}

/** Adds a session that exists only here until its first message starts a thread. Returns its id. */
export function addDraftSession(
  { data, clock, newId }: Pick<QueueHost, 'data' | 'clock' | 'newId'>,
  { projectId, policy, queue, text = '', id = `draft:${newId()}` }: DraftSession,
): string {
  // Rows count in whole seconds: 1999 on the clock becomes 1.
  const updatedAt = Math.floor(clock.now() / 1000)
  const row = { id, projectId, name: newSessionName, preview: '', updatedAt, archived: false, status: 'idle' }
  data.locals.unshift({ ...row, draft: true })
  // Spreading also works while no policies are stored yet.
  data.agentPolicies = { ...data.agentPolicies, [id]: policy }
  data.drafts[id] = { ...emptySessionDraft(), text }
  data.composers[id] = queue
  return id
}
