/*
 * Fills a runtime's store and a desktop state with finished sessions whose ids agree. The store is
 * opened in the given home, each project is created there, and each of its sessions is added in a
 * transaction of its own; the database is closed before the ids are returned. The state is changed
 * in place in the same pass, so the caller owns it and has to save it if it is to reach the disk.
 */
import { randomUUID } from 'node:crypto'
import { emptyInteractions } from '../../../common/conversation/index.ts'
import { makeAgentPolicy } from '../../../common/settings/index.ts'
import { emptySessionDraft, newComposerQueue } from '../../../common/workbench/index.ts'
import { systemClock } from '../../../lib/pure/clock.ts'
import type { DesktopState } from '../../../main/sessions/state/desktop-state.ts'
import { openStore, type Store } from '../../../runtime/store/store.ts'
import { defaultSettings } from '../../../runtime/threads/settings.ts'
import { timeOrderedId } from '../../../runtime/time-ordered-id.ts'
import { newItem } from '../../../runtime/turns/live-item.ts'

/**
 * The id is that of the thread in the store and also the key of the session's records in the
 * state.
 */
export interface StoredSession {
  id: string
  projectId: string
}

const turnsPerSession = 10
const name = '转录组分析'
const task = '请检查这批样本的测序质量，与上一批比较，把异常的泳道列出来，并更新汇总表。'.repeat(3)
const newId = () => timeOrderedId(Date.now())

/** Writes projects and finished sessions into a runtime home and a state, as using the application would have. */
export async function storeSessions(
  { home, folder, data }: { home: string; folder: string; data: DesktopState },
  counts: { projects: number; sessionsEach: number },
): Promise<StoredSession[]> {
  const store = await openStore(home, 'virelo_desktop', systemClock)
  const sessions = Array.from({ length: counts.projects }).flatMap(() => {
    // All projects share one name and folder, so the key is made anew for each to keep them apart.
    const { id: projectId } = store.projects.create({ name, roots: [{ path: folder }], idempotencyKey: newId() })
    // Nothing in addSession is awaited, so the thread, its ten turns and their twenty items all
    // fall into the transaction. The state isn't covered by it: what was added there would stay
    // after a rollback.
    const addOne = () => store.database.transaction(() => addSession(store, data, projectId, folder))
    // With 2 projects of 5 sessions each, flatMap joins two lists of five into one of ten.
    return Array.from({ length: counts.sessionsEach }, addOne)
  })
  store.database.close()
  return sessions
}

function addSession(store: Store, data: DesktopState, projectId: string, cwd: string): StoredSession {
  const settings = { ...defaultSettings, model: 'vrd-default' }
  const links = { projectId, parentThreadId: null, agentPath: null, forkedFromId: null }
  const { id } = store.threads.create({ id: newId(), cwd, name, settings, ...links }, [])
  // Made ahead of the writes, because the state further down refers to the same turns and messages
  // by these ids.
  const turns = Array.from({ length: turnsPerSession }, () => ({ turnId: newId(), clientId: randomUUID() }))
  for (const { turnId, clientId } of turns) {
    const key = { threadId: id, turnId }
    store.turns.begin(key, settings, null)
    store.items.save(
      key,
      newItem(newId(), 'userMessage', 'completed', { clientId, content: [{ type: 'text', text: task }] }),
    )
    store.items.save(key, newItem(newId(), 'agentMessage', 'completed', { text: task, phase: 'final_answer' }))
    store.turns.end(key, 'completed', null)
  }

  // The last turn stands for the session's latest outcome. The fallback only satisfies the
  // compiler while there is at least one turn.
  const { turnId, clientId: requestId } = turns[turnsPerSession - 1] ?? {}
  const lastOutcome = { kind: 'completed', turnId, endedAt: Date.now() }
  // In whole seconds, unlike the milliseconds of endedAt: 1,700,000,000,123 becomes 1,700,000,000.
  const updatedAt = Math.floor(Date.now() / 1000)
  data.locals.push({ id, projectId, name, preview: task, updatedAt, archived: false, status: 'starting' })
  // The compiler checks the names against the state's fields but not the values, so a change in a
  // record's shape has to be followed here by hand.
  const records: { [Field in keyof DesktopState]?: unknown } = {
    agentPolicies: makeAgentPolicy(10),
    agentReads: {},
    agentSymbols: {},
    attention: { id: randomUUID(), kind: 'completed', read: true },
    composers: newComposerQueue(),
    drafts: emptySessionDraft(),
    interactions: emptyInteractions(),
    sessionExecutions: { freshness: 'confirmed', version: 30, phase: 'completed', turnId, requestId, lastOutcome },
    taskDirectory: { name, projectId, projectName: name, archived: false },
    userMessages: Object.fromEntries(turns.map(({ clientId }) => [clientId, { text: task, attachments: [] }])),
    userMessageTimes: updatedAt,
  }
  // Each field maps session ids to records. A field that isn't there yet starts as an empty map,
  // which is why it is set again after the record is added; a second session then adds its key
  // beside the first.
  for (const [field, record] of Object.entries(records)) {
    const known = Reflect.get(data, field) ?? {}
    known[id] = record
    Reflect.set(data, field, known)
  }
  data.remoteAliases ??= {}
  // A made-up draft id that leads to the session, so there is one alias for each.
  data.remoteAliases[`draft:${randomUUID()}`] = id
  return { id, projectId }
}
