/*
 * Moves everything stored under a session's old id to the id of the thread that was started for
 * it. The runtime maps, the session lists, the stored records and the open session's id change in
 * one synchronous pass. Records that the live connection holds then take the place of the moved
 * ones, so stored data and connection share the same objects.
 */
import { emptyInteractions } from '../../../common/conversation/index.ts'
import { type DraftContent, isDraftSessionId } from '../../../common/workbench/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import type { QueueHost, SendingConnection, SendingState } from './queue-host.ts'
import { composerOf } from './session-records.ts'

export const newSessionName = '新会话'
const maxNameLength = 60

/**
 * These maps have the session's id as key, and their entries move unchanged. `satisfies` rejects a
 * name that SendingState lacks.
 */
const movedRecords = [
  'agentPolicies',
  'agentReads',
  'agentSymbols',
  'browserTasks',
  'cloudQueues',
  'composers',
  'drafts',
  'interactions',
  'pins',
  'remoteSessionOptions',
  'sessionExecutions',
  'taskRecoveries',
  'topicFiles',
  'userMessages',
  'userMessageTimes',
] as const satisfies (keyof SendingState)[]

interface Adoption {
  oldId: string
  threadId: string
  connection: SendingConnection
  message: DraftContent
}

/**
 * A session is known by its thread's id from now on. Nothing here waits, so nobody sees it half moved.
 * Returns the session's name.
 */
export function adoptThread(host: QueueHost, adoption: Adoption): string {
  const { oldId, threadId, connection, message } = adoption
  const { data } = host
  host.events.emit('telemetry', { name: 'conversation_created', conversation_id: threadId })
  // Looked up first, because the old row is dropped from the list below.
  const name = nameOf(data.locals.find(({ id }) => id === oldId)?.name, message)

  moveRecords(data, adoption)
  for (const map of [host.runtimes, host.stopVersions, host.cloudQueueAccess]) moveEntry<unknown>(map, oldId, threadId)
  const updatedAt = Math.floor(host.clock.now() / 1000)
  const { projectId } = connection
  const row = { id: threadId, projectId, name, preview: message.text, updatedAt, archived: false, status: 'starting' }
  data.locals = [row, ...data.locals.filter(({ id }) => id !== oldId)]
  host.sessions = host.sessions.map(listed => (listed.id === oldId ? row : listed))
  if (data.sessionId === oldId) data.sessionId = threadId
  // Also without a stored record: the browser may hold tabs that it has yet to store.
  host.events.emit('browser-task-renamed', oldId, threadId)
  return name
}

function nameOf(given: string | undefined, { text, attachments }: DraftContent): string {
  // The default name counts as none: a session still called 新会话 whose message is ' hello ' becomes
  // 'hello'. Blank text falls through to the first attachment's name.
  const name = (given !== newSessionName && given) || text.trim() || attachments[0]?.name || '图片会话'
  return cutText(name, maxNameLength)
}

function moveRecords(data: SendingState, { oldId, threadId, connection }: Adoption): void {
  // A thread that never got its first turn is gone from the runtime, and this one takes its place.
  if (!isDraftSessionId(oldId)) data.replacedEmptySessions[oldId] = threadId
  data.remoteAliases ??= {}
  data.remoteAliases[oldId] = threadId

  for (const key of movedRecords) {
    const records: Record<string, unknown> | undefined = data[key]
    // Without this check a missing old record would overwrite the thread's entry with undefined.
    if (!records || !Object.hasOwn(records, oldId)) continue
    records[threadId] = records[oldId]
    delete records[oldId]
  }
  composerOf(data, threadId)
  connection.state.interactions ??= emptyInteractions()
  // Must come after the loop, or the moved records would replace the connection's own. Later
  // changes made through the connection then show in the stored data as well.
  data.interactions[threadId] = connection.state.interactions
  data.userMessages[threadId] = connection.userMessages
  delete data.attention[oldId]
  delete data.taskDirectory?.[oldId]
  // These refer to the session in a field, not by key, so the loop above cannot move them.
  for (const submission of Object.values(data.homeSubmissions ?? {})) {
    if (submission.sessionId === oldId) submission.sessionId = threadId
  }
}

function moveEntry<T>(map: Map<string, T>, from: string, to: string): void {
  const value = map.get(from)
  if (value !== undefined) map.set(to, value)
  map.delete(from)
}
