/*
 * Turns a session's id into a live agent connection, and takes that connection down again. An
 * opening finds the session's project and folder, builds the connection, selects the folder, lends
 * it the stored records and loads the thread. It is then registered in `context.runtimes`, where
 * later calls find it, and recovery starts. The waits in between mostly go through one fence, so
 * that an opening doesn't carry on once its account or state has changed. Whatever fails after the
 * connection exists releases it.
 */
import { basename } from 'node:path'
import { DesktopError, standardError } from '../../../common/errors/index.ts'
import type { Fence } from '../../../common/fence.ts'
import type { HitlPolicy } from '../../../common/questions/index.ts'
import { validateAgentPolicy } from '../../../common/settings/index.ts'
import { KeyedSingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { AgentConnection } from '../../agent/index.ts'
import { readThread } from '../catalog/listings.ts'
import { isIncompleteFork } from '../copies/fork-records.ts'
import { restoreForkTools } from '../copies/tool-registrations.ts'
import { ownsRunningTurn } from '../plans/remote-task-record.ts'
import { composerOf, reconcileAnswer, restoreUnsentAttachments, startRecovery } from '../queue/index.ts'
import type { SessionContext } from '../session-context.ts'
import { currentSessionId, findDraftSession } from '../state/desktop-state.ts'
import { assertIdle } from './assert-idle.ts'
import { ConnectionFollower } from './follow-connection.ts'
import { abandonSteers, giveUpLostMessages } from './messages-in-doubt.ts'
import { leadsThroughPlantedLink } from './planted-link.ts'
import { lendSubAgentRecords, lendThreadRecords } from './sub-agent-records.ts'

interface Opening {
  sessionId: string
  /**
   * Skips the comparison of the thread's project with the selected one. A draft isn't compared in
   * either case.
   */
  allowOtherProject: boolean
  /** For a switch of the model, in place of the queue's. */
  model?: string
}

interface Place {
  projectId: string | null
  /**
   * Empty for a draft whose project has no root. `checkFolder` refuses that before anything is
   * selected.
   */
  folder: string
  isDraft: boolean
}

const folderUnavailable = '本地目录不可用；可读取历史，执行前请恢复目录。'

/** Makes the one connection of a session. Openings that overlap are one opening. */
export class SessionOpener {
  private readonly openings = new KeyedSingleFlight<AgentConnection>()
  /**
   * Connections that aren't in `context.runtimes` yet. Without them `allConnections` would miss an
   * opening under way, and the callbacks lent to that connection would take it for closed.
   */
  private readonly loading = new Set<AgentConnection>()

  constructor(private readonly context: SessionContext) {}

  async open(opening: Opening): Promise<AgentConnection> {
    const { context } = this
    if (!context.owner || context.loader.isClosing) throw standardError('SESSION_CHANGED')
    // Once `closeCount` has changed, a call no longer joins an opening that began before. The
    // other fields aren't part of the key: a call that overlaps shares the first one's opening,
    // with the `model` and `allowOtherProject` of that one.
    const key = `${context.closeCount}\0${opening.sessionId}`
    return context.runtimes.get(opening.sessionId) ?? this.openings.run(key, () => this.create(opening))
  }

  /** Also those that are still being opened. */
  allConnections(): Set<AgentConnection> {
    return new Set([...this.context.runtimes.values(), ...this.loading])
  }

  private async create(opening: Opening): Promise<AgentConnection> {
    const { context } = this
    const { sessionId } = opening
    const fence = context.fence()
    const place = await fence.after(locate(context, opening))
    const connection = newConnection(context, sessionId, place)
    const follower = new ConnectionFollower(context, connection, sessionId)
    this.loading.add(connection)
    try {
      // Comes before the thread is loaded, because `load` picks up the folder's error from the
      // connection's state.
      await fence.after(selectFolder(context, connection, place.folder))
      connection.selectedModel = opening.model ?? composerOf(context.data, sessionId).model
      // The stored records must be in place before events are followed and the thread is loaded.
      // What those change would otherwise land in objects that are replaced here.
      shareRecords(context, connection, sessionId)
      follower.followEvents()
      await load(context, connection, { sessionId, place, fence })

      context.sessionLoadErrors.delete(sessionId)
      // From here on `open` returns this connection directly. If the recovery below fails,
      // `release` takes it out of the map again.
      context.runtimes.set(sessionId, connection)
      await fence.after(startRecovery(context, sessionId, connection))
      follower.followStatus()
      return connection
    } catch (error) {
      // A failure to close is only reported, so that the caller gets the error that ended the
      // opening.
      await this.release(connection).catch(context.report)
      throw error
    } finally {
      this.loading.delete(connection)
    }
  }

  async release(connection: AgentConnection): Promise<void> {
    // Comes before the wait, so that `open` doesn't hand out a connection that is already closing.
    this.forget(connection)
    await connection.close()
  }

  /** The next look at its session opens another connection, which takes up the recovery. */
  forget(connection: AgentConnection): void {
    const { context } = this
    context.recoveries.get(connection)?.coordinator.close()
    context.recoveries.delete(connection)
    context.runtimes.delete(context.idOf(connection) ?? '')
  }
}

/**
 * A draft is answered from the state alone, as it has no thread to read. A thread must pass every
 * check here before a connection is built for it, so a refusal leaves nothing to release.
 */
async function locate(context: SessionContext, { sessionId, allowOtherProject, model }: Opening): Promise<Place> {
  const draft = findDraftSession(context.data, sessionId)
  if (draft) {
    const folder = context.findProject(draft.projectId)?.roots[0]?.path ?? ''
    return { projectId: draft.projectId, folder, isDraft: true }
  }
  const thread = await readThread(context, sessionId)
  const { parentThreadId, projectId, cwd, status, activeTurnId } = thread
  if (isIncompleteFork(context.data, thread)) {
    throw new DesktopError('FORK_PENDING', '请先完成会话复制结果的核对，再打开副本。')
  }
  if (parentThreadId) throw new DesktopError('INVALID_THREAD', '请从主任务的子智能体面板打开此任务。')
  if (!allowOtherProject && projectId !== context.data.projectId) {
    throw new DesktopError('INVALID_THREAD', '会话不属于当前项目。')
  }
  // A switch of the model needs an idle session. The thread's own status and turn are asked first,
  // then what `assertIdle` knows of the session.
  if (model) {
    if (status.type === 'active' || activeTurnId) {
      throw new DesktopError('MODEL_SWITCH_BUSY', '请先结束当前任务，再切换模型。')
    }
    await assertIdle(context, sessionId)
  }
  await restoreForkTools(context, thread)
  return { projectId, folder: cwd, isDraft: false }
}

function newConnection(context: SessionContext, sessionId: string, { projectId }: Place): AgentConnection {
  const { agentHost } = context.dependencies
  const { owner } = context
  const fence = context.stateFence()
  // The type is written out because the initializer refers to the variable itself. The callbacks
  // that use `connection` can run only after the constructor has returned; before that, reading it
  // would throw.
  const connection: AgentConnection = new AgentConnection({
    ...agentHost,
    ...lendSubAgentRecords(context, sessionId, () => context.opener.allConnections().has(connection)),
    projectId,
    executionPolicy: validateAgentPolicy(context.data.agentPolicies?.[sessionId]),
    preserveAttachments: true,
    // A connection would serve whoever is signed in, but a session belongs to one account.
    async authorize() {
      if ((await agentHost.authorize()) !== owner) throw standardError('SESSION_CHANGED')
      return owner
    },
    checkTurnFolder: folder => checkFolder(context, folder),
    prepareMemory: () => context.memory.status(),
    hitlPolicy: () => hitlPolicy(context, connection),
    async hitlPersist() {
      fence.check()
      await context.persist()
    },
  })
  return connection
}

/** Nobody watches a plan that the cloud started. Settings that couldn't be read let no question answer itself. */
async function hitlPolicy({ data, dependencies }: SessionContext, { state }: AgentConnection): Promise<HitlPolicy> {
  const runs = Object.values(data.planRuns ?? {})
  // A run may still name the draft it began in, so its id is translated to the present one before
  // it is compared. A turn that the user started in the same session isn't the run's own, and
  // follows the settings below.
  if (runs.some(run => currentSessionId(data, run.session_id) === state.threadId && ownsRunningTurn(run, state))) {
    return { hitlWaitMode: 'manual', hitlTimeoutSeconds: 60, planAutoDefaults: true }
  }
  const { settings, warning } = await dependencies.appSettings.read()
  return { hitlWaitMode: warning ? 'manual' : settings.hitlWaitMode, hitlTimeoutSeconds: settings.hitlTimeoutSeconds }
}

async function checkFolder({ projects }: SessionContext, folder: string): Promise<void> {
  // The roots of all projects count as writable, not just those of this session's project, since a
  // link may have been put there from any of them.
  const projectFolders = projects.flatMap(({ roots }) => roots.map(({ path }) => path))
  if (!folder || (await leadsThroughPlantedLink(folder, projectFolders))) {
    throw new DesktopError('INVALID_PATH', folderUnavailable)
  }
}

async function selectFolder(context: SessionContext, connection: AgentConnection, folder: string): Promise<void> {
  try {
    await checkFolder(context, folder)
    await connection.selectWorkspace(folder)
  } catch (error) {
    // With `validateWorkspace` set, a bad folder ends the opening. Otherwise the session still
    // opens, so that its history can be read: the folder is adopted with no entries, and the error
    // stands in the connection's state.
    if (context.validateWorkspace) throw error
    await connection.guard()
    connection.adoptWorkspace({ path: folder, name: basename(folder), entries: [] })
    connection.state.error = folderUnavailable
  }
}

function shareRecords(context: SessionContext, connection: AgentConnection, sessionId: string): void {
  const { userMessages: messages, interactions } = lendThreadRecords(context, sessionId)
  connection.userMessages = messages
  connection.state.interactions = interactions

  abandonSteers(messages)
  for (const { internalControl } of Object.values(messages)) {
    // This new connection didn't send it and can't wait for its answer, so the outcome counts as
    // unknown.
    if (internalControl?.status === 'sending') internalControl.status = 'uncertain'
  }
}

async function load(
  context: SessionContext,
  connection: AgentConnection,
  { sessionId, place, fence }: { sessionId: string; place: Place; fence: Fence },
): Promise<void> {
  const { data } = context
  // Kept aside because loading the thread may change the state's error. It is put back afterwards,
  // unless the thread brought an error of its own.
  const folderError = connection.state.error
  if (!place.isDraft) {
    await fence.after(connection.openKnownThread(sessionId))
    connection.state.error ??= folderError
    giveUpLostMessages(connection.userMessages, composerOf(data, sessionId))
    const answers = Object.values(data.interactions[sessionId]?.answers ?? {})
    // One after the other. A failed check is reported and the next answer still gets its turn,
    // while a broken fence ends the opening.
    for (const answer of answers.filter(({ status }) => status === 'uncertain')) {
      await fence.after(reconcileAnswer(context, connection, answer).catch(context.report))
    }
  }
  await restoreUnsentAttachments(data, sessionId, connection)
  fence.check()
  // Read after the waits above, so that a choice made during them counts.
  connection.permission = composerOf(data, sessionId).permission
}
