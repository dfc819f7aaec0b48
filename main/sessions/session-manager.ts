/*
 * Gives the main process a single object through which to reach the signed-in account's projects,
 * sessions, browser tasks and plans. Nearly every member passes the one SessionContext made in the
 * constructor to a function from a neighbouring folder, so state is shared through that context
 * and not through fields here. Members differ in how they enter: some call straight through, some
 * go by way of context.whenReady, and appsLayout and runLocalPlan take a turn in context.queue.
 * The few methods with logic of their own walk context.runtimes, the connections by session id, or
 * decide whether the account may stay open.
 */
import type { BrowserRecent, BrowserTaskRecord } from '../../common/browser/index.ts'
import { isAccountInDoubt } from '../../common/errors/index.ts'
import type { WorkbenchRequest, WorkbenchResults } from '../../common/workbench/index.ts'
import type { EventSource } from '../../lib/pure/emitter.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import type { AttachmentPreviewOptions, MemoryControl, SkillsCatalog } from '../agent/index.ts'
import { inspectImage, previewAttachment, searchConversation, sharingSnapshot } from './accessors/session-readers.ts'
import { appsLayout, editRecovery, fileTreeView, viewState } from './accessors/stored-views.ts'
import { browserRecents, browserTask, recordBrowserRecent, saveBrowserTask } from './browser-tasks/browser-storage.ts'
import { type Continuation, continueBrowser } from './browser-tasks/continue-browser.ts'
import { cancelBrowserTask, endBrowserQuestion, type QuestionEnding } from './browser-tasks/end-human-step.ts'
import type { ControlCheck } from './browser-tasks/executions.ts'
import { openBrowserTask, openStatusTask } from './browser-tasks/open-task.ts'
import { browserBlockers, browserResumeReady } from './browser-tasks/resume-readiness.ts'
import { browserTaskMetadata, checkBrowserTask } from './browser-tasks/task-checks.ts'
import { planOptions } from './lists/plan-options.ts'
import { isExecuting } from './open/assert-idle.ts'
import { type LocalPlanRun, planSession, runLocalPlan, stopLocalPlan } from './plans/local-plan-runs.ts'
import { SessionContext } from './session-context.ts'
import type { SessionEvents, SessionManagerDependencies } from './session-dependencies.ts'
import { currentSessionId } from './state/desktop-state.ts'
import { attentionCounts, taskStatus } from './status/task-status.ts'
import { action } from './workbench/action.ts'
import { assertProjectArchivable } from './workbench/assert-project-archivable.ts'

/** Owns the projects and sessions of the signed-in account. It only holds its parts and hands on to them. */
export class SessionManager {
  readonly events: EventSource<SessionEvents>
  readonly memory: MemoryControl
  readonly skills: SkillsCatalog
  /** For remote access, which is one more part of the manager on the floor above it. */
  readonly context: SessionContext

  constructor(dependencies: SessionManagerDependencies) {
    // The context has to exist first, since the three fields below are its own objects and not
    // copies: a listener on events hears what is emitted on the context.
    this.context = new SessionContext(dependencies)
    this.events = this.context.events
    this.memory = this.context.memory
    this.skills = this.context.skills
  }

  /**
   * The kind of the request picks its result type from WorkbenchResults. The cast works for the
   * compiler alone, so a handler whose result changes needs the same change in WorkbenchResults.
   */
  action<Request extends WorkbenchRequest>(request: Request) {
    return action(this.context, request) as Promise<WorkbenchResults[Request['kind']]>
  }

  readonly viewState = (request: unknown) => viewState(this.context, request)
  readonly fileTreeView = (request: unknown) => fileTreeView(this.context, request)
  readonly recovery = (projectId: unknown, documents: unknown) => editRecovery(this.context, projectId, documents)
  /**
   * Unlike the readers around it, this takes its turn in the queue that runLocalPlan uses too.
   */
  readonly appsLayout = (request: unknown) => this.context.queue.run(() => appsLayout(this.context, request))
  readonly searchConversation = (request: unknown) => searchConversation(this.context, request)
  readonly agentAttention = () => attentionCounts(this.context)
  readonly sharingSnapshot = () => sharingSnapshot(this.context)
  readonly inspectImage = (request: unknown) => inspectImage(this.context, request)
  readonly previewAttachment = (request: unknown, options: AttachmentPreviewOptions = {}) =>
    previewAttachment(this.context, request, options)

  /**
   * The async wrapper turns an error that readProject throws at once into a rejection, so
   * whenReady is handed a promise in either case.
   */
  readonly project = (projectId: string) => this.context.whenReady(async () => this.context.readProject(projectId))
  readonly assertProjectArchivable = (projectId: string) =>
    this.context.whenReady(() => assertProjectArchivable(this.context, projectId))

  // For the research browser, which always names the account that it acts for.
  readonly taskStatus = (accountKey: string) => taskStatus(this.context, accountKey)
  /**
   * The result of the check is dropped: a caller learns only that it passed, or gets the error
   * with which it failed.
   */
  readonly checkBrowserTask = async (accountKey: string, taskId: string) =>
    void (await checkBrowserTask(this.context, { accountKey, taskId }))
  readonly browserTaskMetadata = (accountKey: string, taskId: string, executionTaskId?: string) =>
    browserTaskMetadata(this.context, { accountKey, taskId, executionTaskId })
  readonly openStatusTask = (accountKey: string, taskId: string) => openStatusTask(this.context, { accountKey, taskId })
  readonly openBrowserTask = (accountKey: string, taskId: string) =>
    openBrowserTask(this.context, { accountKey, taskId })
  readonly browserTask = (taskId: string) => browserTask(this.context, taskId)
  readonly saveBrowserTask = (accountKey: string, taskId: string, record: BrowserTaskRecord) =>
    saveBrowserTask(this.context, accountKey, taskId, record)
  readonly browserRecents = (accountKey: string) => browserRecents(this.context, accountKey)
  readonly recordBrowserRecent = (accountKey: string, entry: Partial<BrowserRecent>) =>
    recordBrowserRecent(this.context, accountKey, entry)
  readonly browserBlockers = (accountKey: string, taskId: string, executionTaskId?: string) =>
    browserBlockers(this.context, { accountKey, taskId, executionTaskId })
  readonly browserResumeReady = (accountKey: string, taskId: string, executionTaskId?: string) =>
    browserResumeReady(this.context, { accountKey, taskId, executionTaskId })
  /**
   * The execution id travels inside the ending. It is copied into the task reference, and the
   * ending is still handed on whole; continueBrowser does the same with its request.
   */
  readonly endBrowserQuestion = (accountKey: string, taskId: string, ending: QuestionEnding) =>
    endBrowserQuestion(this.context, { accountKey, taskId, executionTaskId: ending.executionTaskId }, ending)
  readonly cancelBrowserTask = (accountKey: string, taskId: string, executionTaskId: string, check: ControlCheck) =>
    cancelBrowserTask(this.context, { accountKey, taskId, executionTaskId }, check)
  readonly continueBrowser = (accountKey: string, taskId: string, request: Continuation) =>
    continueBrowser(this.context, { accountKey, taskId, executionTaskId: request.executionTaskId }, request)

  // For the plans.
  readonly planOptions = (projectId?: unknown) => this.context.whenReady(() => planOptions(this.context, projectId))
  readonly planSession = (projectId: string, sessionId: string) =>
    this.context.whenReady(() => planSession(this.context, projectId, sessionId))
  /**
   * Answers at once from the state in memory, without whenReady. With an alias from 'draft:1' to
   * 'a', 'draft:1' gives 'a'; an id without an alias comes back unchanged.
   */
  readonly currentSessionId = (sessionId: string) => currentSessionId(this.context.data, sessionId)
  readonly stopLocalPlan = (sessionId: string) => this.context.whenReady(() => stopLocalPlan(this.context, sessionId))

  runLocalPlan(request: LocalPlanRun) {
    const { context } = this
    // Taken at the call, before the wait in the queue. Inside the callback it would belong to
    // whoever is signed in when the turn comes, and a plan asked for under one account could start
    // under another.
    const sameAccount = context.signInFence()
    return context.queue.run(() => context.whenReady(() => runLocalPlan(context, request), sameAccount))
  }

  /** Tells the open questions that somebody can still see them. */
  async heartbeatHitl(): Promise<void> {
    const { context } = this
    // Questions of the loaded account get no heartbeat while another account, or none, is signed
    // in.
    if ((await context.localAuthorize()) !== context.owner) return
    // Copied, because the awaits below give sessions time to open or close while the loop is under
    // way.
    const connections = [...context.runtimes.values()]
    // Every broker gets its heartbeat before the first receipt is awaited, so a slow refresh can't
    // hold up a question.
    for (const broker of connections.flatMap(({ brokers }) => brokers)) broker.heartbeat()
    for (const { agentTree } of connections) {
      // One tree at a time, each with its own catch: a failure is reported and the next tree is
      // still refreshed. A connection without a tree is passed over.
      await agentTree?.refreshReceipts().catch(error => {
        context.report({ kind: 'agent-receipt', code: messageOf(error) || 'AGENT_RECEIPT_UNAVAILABLE' })
      })
    }
  }

  /** No question that is open now will answer itself. */
  async suspendHitl(): Promise<void> {
    const { runtimes, report } = this.context
    const brokers = [...runtimes.values()].flatMap(connection => connection.brokers)
    // Each broker catches its own failure, so one that can't be suspended neither hides the others
    // nor ends the wait for them early.
    await Promise.all(brokers.map(broker => broker.suspend().catch(report)))
  }

  executingSessionIds(): string[] {
    return [...this.context.runtimes.keys()].filter(id => isExecuting(this.context, id))
  }

  async sessionIdsWithBackgroundCommands(): Promise<string[]> {
    const ids: string[] = []
    for (const [id, connection] of this.context.runtimes) {
      // The connections are asked one after another, and one that fails to answer rejects the
      // whole list instead of looking idle.
      if (await connection.developmentBackgroundBusy()) ids.push(id)
    }
    return ids
  }

  /** Nothing goes on running for an account that has lost its right to. An outage takes no right from anybody. */
  async guard(): Promise<void> {
    // Without an owner no account is loaded, so there is nothing to close.
    if (!this.context.owner) return
    // Taken before the request goes out, so that an answer which arrives after the state has
    // changed hands can't close the newer account.
    const fence = this.context.stateFence()
    try {
      await this.context.authorize()
    } catch (error) {
      // Both conditions count: the refusal must concern the state that is still loaded, and it
      // must be definite. An error that leaves the account in doubt keeps the sessions running.
      if (fence.holds && !isAccountInDoubt(error)) await this.close()
      // Thrown on even after a close, so the caller hears of each failed check.
      throw error
    }
  }

  /** The next request loads whoever is signed in then. With `confirmStops`, a stop that is in doubt is a failure. */
  readonly close = (confirmStops?: boolean) => this.context.loader.close(confirmStops)
  readonly shutDown = () => this.context.loader.end()
}
