/*
 * Builds the record from which a session is copied. The source must be a thread at rest, in a
 * project that isn't archived, with its messages delivered and at least one turn. `prepareCopy`
 * then settles the last turn, a name, the settings and the assets, and looks at the thread once
 * more before it returns the record as `prepared`. The helpers take the same scope, whose fence
 * stands behind their waits for files, models and listings.
 */
import type { UserMessageRecord } from '../../../common/conversation/index.ts'
import { DesktopError, hasCode } from '../../../common/errors/index.ts'
import { isProjectArchived } from '../../../common/projects/index.ts'
import { baseInstructions, type RuntimeThread } from '../../../common/runtime/index.ts'
import { normalizeAgentEffort, validateAgentPolicy } from '../../../common/settings/index.ts'
import { isBusyStatus } from '../../../common/workbench/index.ts'
import { approvalPolicyFor, modelAlias, writeModelCatalog } from '../../agent/index.ts'
import { threadPages } from '../catalog/listings.ts'
import { scopedSession } from '../lists/scoped-session.ts'
import { threadRow } from '../lists/thread-row.ts'
import { assertIdle } from '../open/assert-idle.ts'
import type { DesktopState } from '../state/desktop-state.ts'
import { copyName } from './copy-name.ts'
import type { CopyScope } from './copy-scope.ts'
import type { CopyRequest } from './copy-session.ts'
import type { ForkRecord } from './fork-records.ts'
import { readToolRegistrations, restoreForkTools } from './tool-registrations.ts'

const nothingToCopy = () => new DesktopError('FORK_EMPTY', '暂无可复制的聊天记录。')

/** Gathers what the copy will be made of. Neither the runtime nor the state knows of it yet. */
export async function prepareCopy(scope: CopyScope, request: CopyRequest): Promise<ForkRecord> {
  const { context, fence } = scope
  const { operationId, sourceSessionId: sessionId, projectId } = request
  const row = await fence.after(scopedSession(context, sessionId, projectId))
  // A draft has no turns in the runtime, so it gets the same error as a thread without any.
  if (row.draft) throw nothingToCopy()
  const project = context.readProject(projectId)
  if (isProjectArchived(project)) throw new DesktopError('PROJECT_ARCHIVED', '请先恢复项目。')
  const thread = await readRestingThread(scope, sessionId)
  assertAllDelivered(context.data, sessionId)

  const lastTurnId = await readLastTurnId(scope, sessionId)
  const name = copyName(row.name, await namesInUse(scope, projectId))
  const { settings, threadSettings } = await settingsOf(scope, thread)
  const assets = await assetsOf(scope, thread)
  // The source could have started a task during the waits above, so it must still be at rest. One
  // that has become busy fails with BUSY, and no record is made.
  await readRestingThread(scope, sessionId)
  return {
    operationId,
    sourceSessionId: sessionId,
    projectId,
    name,
    status: 'prepared',
    source: { sessionId, name: row.name, projectId, lastTurnId, createdAt: context.clock.now(), operationId },
    settings,
    assets,
    params: {
      threadId: sessionId,
      operationId,
      lastTurnId,
      excludeTurns: true,
      ephemeral: false,
      deferGoalContinuation: false,
      cwd: project.roots[0]?.path,
      baseInstructions,
      ...threadSettings,
    },
  }
}

async function readRestingThread({ context, fence, rpc }: CopyScope, threadId: string): Promise<RuntimeThread> {
  const { thread } = await rpc('thread/read', { threadId, includeTurns: false })
  // Either sign is enough: a busy status, or an active turn under a status that doesn't count as
  // busy.
  if (isBusyStatus(thread.status.type) || thread.activeTurnId) throw new DesktopError('BUSY', '请先停止当前任务。')
  await fence.after(assertIdle(context, threadId))
  return thread
}

function assertAllDelivered({ pending, userMessages }: DesktopState, sessionId: string): void {
  // An interrupted steer no longer blocks the copy. Any other status does, as does an entry in
  // `pending`.
  const isOnItsWay = ({ pendingSteer }: UserMessageRecord) => pendingSteer && pendingSteer.status !== 'interrupted'
  if (pending[sessionId] || Object.values(userMessages[sessionId] ?? {}).some(isOnItsWay)) {
    throw new DesktopError('FORK_PENDING_MESSAGE', '请先核对消息接收状态，再复制会话。')
  }
}

async function readLastTurnId({ rpc }: CopyScope, threadId: string): Promise<string> {
  // Newest first with a limit of one, so the single row is the last turn. Its items aren't needed
  // for the id.
  const { data } = await rpc('thread/turns/list', { threadId, limit: 1, sortDirection: 'desc', itemsView: 'notLoaded' })
  const [last] = data
  if (!last) throw nothingToCopy()
  if (last.status === 'inProgress') throw new DesktopError('BUSY', '当前执行尚未结束，请先停止。')
  return last.id
}

async function namesInUse({ context, fence }: CopyScope, projectId: string): Promise<Set<string>> {
  const { data } = context
  // A failed copy gives its name back, while one under way keeps it before any thread carries it.
  const copies = Object.values(data.sessionForks ?? {}).filter(({ status }) => status !== 'failed')
  const names = new Set([...data.locals, ...copies].filter(row => row.projectId === projectId).map(({ name }) => name))
  // A listing covers either archived threads or the others, so both are walked. Names in the bin
  // count as taken too.
  for (const archived of [false, true]) {
    for await (const threads of threadPages(context, { projectId, archived }, { guard: work => fence.after(work) })) {
      for (const thread of threads) names.add(threadRow(data, thread, archived).name)
    }
  }
  return names
}

async function settingsOf({ context, fence }: CopyScope, thread: RuntimeThread) {
  const { data, owner, home, models } = context
  const queue = data.composers[thread.id]
  // The composer's choice goes before the thread's own: with 'a' in the queue and 'b' on the
  // thread, 'a' is looked up.
  const wanted = queue?.model ?? thread.model ?? undefined
  const effort = normalizeAgentEffort(queue?.effort ?? thread.reasoningEffort)
  const permission = queue?.permission ?? 'workspace'
  const found = await fence.after(models.read(owner, wanted).catch(unlessUnavailable))
  const policy = validateAgentPolicy(data.agentPolicies?.[thread.id])
  // When the model is unavailable this stays null, and the config below gets no catalog path.
  const catalogPath = found && (await fence.after(writeModelCatalog(home, found, policy?.multiAgentVersion)))
  const runtimeModel = found?.model ?? wanted

  // A thread names an endpoint of the user's own by its model, which is no id that the composer could choose.
  const model = found ? wanted : queue?.model
  // `prepareCopy` spreads these over the params last. With no model in the composer or the thread,
  // both `model` and `modelProvider` are left out.
  const threadSettings = {
    ...(runtimeModel && { model: modelAlias(runtimeModel, found?.transport === 'direct'), modelProvider: 'vrd' }),
    ...approvalPolicyFor(permission).thread,
    config: {
      model_reasoning_effort: effort,
      ...(catalogPath && { model_catalog_json: catalogPath }),
      'features.goals': false,
    },
  }
  return { settings: { model, effort, permission }, threadSettings }
}

async function assetsOf({ context, fence }: CopyScope, thread: RuntimeThread): Promise<ForkRecord['assets']> {
  const { data, home } = context
  const { id } = thread
  // Must come before the reading: the source may itself be a finished copy that has lost its
  // records, and they would be missing from the new copy as well.
  await fence.after(restoreForkTools(context, thread))
  const toolRegistrations = await fence.after(readToolRegistrations(home, id))
  // A deep clone, because the next line deletes `pendingSteer` from each message, and the source
  // must keep its own.
  const messages = structuredClone(data.userMessages[id] ?? {})
  for (const message of Object.values(messages)) delete message.pendingSteer
  // Picks the attachments that the source owns, alone or with others: { a: ['s1'], b: ['s2',
  // 's1'], c: ['s2'] } gives ['a', 'b'] for 's1'.
  const attachmentIds = Object.entries(data.historyAttachmentOwners).flatMap(([attachmentId, owners]) =>
    owners.includes(id) ? [attachmentId] : [],
  )
  const topicFiles = data.topicFiles?.[id]
  const policy = data.agentPolicies?.[id]
  return { topicFiles, messages, attachmentIds, policy, toolRegistrations }
}

function unlessUnavailable(error: unknown): null {
  // Only this code means "go on without a catalog entry". Any other failure, such as an account
  // change, must still end the preparation.
  if (!hasCode(error, 'MODEL_UNAVAILABLE')) throw error
  return null
}
