/*
 * Makes an empty session the open one, either by reusing an untouched draft of the selected
 * project or by adding a new one. A reused draft is brought up to the present settings: a
 * different policy closes its connection, while model and effort are replaced in its queue. The
 * choice is then saved, and only after that is the runtime asked for, so that it opens with the
 * stored policy. The fence is checked after waits along the way, so that a switched account stops
 * the work.
 */
import { isOccupied } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { isProjectArchived } from '../../../common/projects/index.ts'
import {
  type AgentPolicy,
  type AppSettingsRecord,
  makeAgentPolicy,
  normalizeAgentEffort,
} from '../../../common/settings/index.ts'
import { type ComposerQueue, isDraftSessionId, newComposerQueue } from '../../../common/workbench/index.ts'
import type { SendingState } from '../queue/queue-host.ts'
import { SessionFence } from '../queue/session-fence.ts'
import { composerOf, selectedProject } from '../queue/session-records.ts'
import { addDraftSession } from './draft-session.ts'
import type { HomeHost } from './home-host.ts'

/** Opens an empty session in the selected project. One that is still untouched is used again. */
export async function newSession(host: HomeHost): Promise<void> {
  // Made before the first wait, so that a switch during the reading of the settings is noticed.
  const fence = new SessionFence(host, '账号已变更。')
  const settings = await host.readSettings()
  await fence.checkAccount()
  const project = selectedProject(host)
  if (!project || isProjectArchived(project)) throw new DesktopError('PROJECT_REQUIRED', '请先选择本地项目。')
  // The list's filters are reset only once the project is accepted; a refusal leaves them as they
  // were.
  host.archived = false
  host.search = ''

  const policy = makeAgentPolicy(settings.maxConcurrentSubagents)
  let sessionId = findUntouched(host, project.id)
  if (sessionId) {
    await changePolicy(host, sessionId, policy, fence)
    takeDefaults(composerOf(host.data, sessionId), settings)
  } else {
    const { defaultExecutionPermission, defaultAgentEffort, defaultModel } = settings
    const queue = newComposerQueue(defaultExecutionPermission, defaultAgentEffort, defaultModel)
    sessionId = addDraftSession(host, { projectId: project.id, policy, queue })
  }
  host.data.sessionId = sessionId
  await fence.after(host.persist())
  await fence.after(host.getRuntime(sessionId))
  await host.list()
}

function findUntouched(host: HomeHost, projectId: string): string | undefined {
  const drafts = host.data.locals.filter(row => row.draft && row.projectId === projectId && !row.archived)
  // New drafts are put at the front of `locals`, so the one added last is found first.
  return drafts.find(({ id }) => isDraftSessionId(id) && !hasContent(host.data, id) && !hasBegun(host, id))?.id
}

function hasContent(data: SendingState, id: string): boolean {
  const draft = data.drafts[id]
  const queue = data.composers[id]
  // Text of nothing but spaces counts as empty.
  if (draft?.text.trim() || queue?.backup || queue?.removed || data.pending[id]) return true
  const lists = [data.topicFiles?.[id]?.paths, data.browserTasks[id]?.tabs, draft?.attachments, queue?.items]
  const maps = [data.userMessages[id], data.agentReads?.[id], data.agentSymbols?.[id]]
  // `Object.keys` measures lists and maps alike: `['a']` gives 1, while `{}` and an absent entry
  // give 0.
  return [...lists, ...maps].some(entries => Object.keys(entries ?? {}).length > 0)
}

function hasBegun(host: HomeHost, id: string): boolean {
  const connection = host.runtimes.get(id)
  if (!connection) return false
  const { threadId, items } = connection.state
  if (threadId || host.agentTreeOf(id) || connection.waitingHitl) return true
  return items.length > 0 || isOccupied(connection.state)
}

/** A connection keeps the policy with which it was opened. */
async function changePolicy(host: HomeHost, id: string, policy: AgentPolicy, fence: SessionFence): Promise<void> {
  const stored = host.data.agentPolicies?.[id]
  const compared = ['multiAgentVersion', 'memoryVersion', 'maxConcurrentSubagents'] as const
  if (compared.every(field => stored?.[field] === policy[field])) return
  const connection = host.runtimes.get(id)
  if (connection) {
    await connection.close()
    // Closing is a wait, so the account is checked before the maps and the policy are touched.
    await fence.checkAccount()
    // Recoveries are keyed by the connection, so this one is closed and dropped while the
    // connection is still at hand.
    host.recoveries.get(connection)?.coordinator.close()
    host.recoveries.delete(connection)
    host.runtimes.delete(id)
  }
  host.data.agentPolicies = { ...host.data.agentPolicies, [id]: policy }
}

function takeDefaults(queue: ComposerQueue, settings: AppSettingsRecord): void {
  const model = settings.defaultModel ?? undefined
  const effort = normalizeAgentEffort(settings.defaultAgentEffort)
  // Must run before the assignments below, which would make both comparisons equal. If only the
  // effort differs, the revision goes up by 1.
  queue.revision += Number(queue.model !== model) + Number(queue.effort !== effort)
  queue.model = model
  queue.effort = effort
}
