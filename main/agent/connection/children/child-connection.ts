/*
 * Runs a sub-agent's conversation with the same parts as a root conversation, but on a client
 * borrowed from the root. The constructor copies the root's client, owner and permission into a
 * context of its own, and `restore` then fills in the newest turn and the first history. After
 * that, notifications go to the reader and requests to the router. `disconnect` ends the child's
 * use of the client without stopping it, as it belongs to the root.
 */
import {
  type ConversationState,
  defaultConversationState,
  isFinalStatus,
} from '../../../../common/conversation/index.ts'
import type { RuntimeNotification, ServerRequest } from '../../../../common/runtime/index.ts'
import type { HitlBroker } from '../../questions/index.ts'
import { inspectImage } from '../../reading/inspect-image.ts'
import { reconcileHitl } from '../../reconciliation/index.ts'
import { type ChildAgentDriver, childBrowserAdapter, type RootLink } from '../../sub-agents/index.ts'
import { assembleConnection, type ConnectionParts } from '../connection-parts.ts'
import { ConnectionContext } from '../context.ts'
import { newestTurnPage } from '../threads/thread-queries.ts'

interface ChildConnectionDependencies {
  root: ConnectionContext
  link: RootLink
  threadId: string
}

/** The conversation of one sub-agent. It has a state, questions and approvals of its own, on its root's runtime. */
export class ChildConnection implements ChildAgentDriver {
  readonly context: ConnectionContext
  private readonly parts: ConnectionParts

  constructor(private readonly dependencies: ChildConnectionDependencies) {
    const { root, link, threadId } = dependencies
    const { browserAdapter, childRecords } = root.dependencies
    const { workspace, model, modelReady, modelLabel } = root.state
    // A child without records starts with no interactions and an empty map of messages.
    const { interactions, userMessages = {} } = childRecords?.(threadId) ?? {}
    // The root's dependencies with three changes: a browser adapter bound to this thread, no
    // Playwright factory, and attachments that are preserved. The last argument ties the child to
    // the root's present epoch, so it isn't carried over to a later runtime.
    this.context = new ConnectionContext(
      {
        ...root.dependencies,
        browserAdapter: browserAdapter && childBrowserAdapter(browserAdapter, link.rootThreadId, threadId),
        playwrightFactory: undefined,
        preserveAttachments: true,
      },
      { stop: () => this.parts.stopper.stop(), close: async () => this.disconnect() },
      { context: root, epoch: root.epoch },
    )
    // Only the workspace and the model facts come from the root. Items, approvals and the turn
    // start at their defaults, so nothing of the root's conversation shows up in the child.
    this.context.state = {
      ...defaultConversationState(),
      workspace,
      threadId,
      model,
      modelReady,
      modelLabel,
      interactions,
    }
    // These are copies made once. If the root gets another client, this child keeps the old one
    // until it is disconnected.
    this.context.owner = root.owner
    this.context.client = root.client
    this.context.runningModel = root.runningModel
    this.context.registered = root.registered
    this.context.permission = root.permission
    this.context.userMessages = userMessages
    this.parts = assembleConnection(this.context)
  }

  get state(): ConversationState {
    return this.context.state
  }
  get hitl(): HitlBroker {
    return this.context.hitl
  }
  get waitingHitl(): boolean {
    return this.context.waitingHitl
  }
  get historyCursor(): string | null {
    return this.parts.history.historyCursor
  }

  readonly notification = (message: RuntimeNotification) => this.parts.reader.notification(message)
  readonly request = (request: ServerRequest) => this.parts.router.serve(request)
  readonly stop = () => this.parts.stopper.stop()
  readonly reconcileHitl = (key: string) =>
    reconcileHitl(this.parts.toolHost, key, async () => this.context.dependencies.hitlPersist?.())
  readonly moreHistory = () => this.parts.history.moreHistory()
  readonly inspectImage = (itemId: string) => inspectImage(this.parts.readingHost, itemId)
  readonly cleanAgentResources = (cancelsBrowserWork?: boolean) =>
    this.parts.stopper.cleanAgentResources(cancelsBrowserWork)
  readonly developmentBackgroundBusy = () => this.parts.stopper.developmentBackgroundBusy()

  restore(): Promise<void> {
    const { link, threadId } = this.dependencies
    // Requests that arrive meanwhile are held back, so none is served before the running turn is
    // known.
    return this.parts.router.holdingRequests(async () => {
      const { data } = await link.rpc('thread/turns/list', { threadId, ...newestTurnPage })
      // The connection may have changed during the call, so it is checked before the answer is
      // written to the state.
      await link.check()
      const [newest] = data
      if (newest) this.context.rememberTurn(newest)
      // A newest turn `work` in progress gives `turnId` 'work' and status 'running'. A finished
      // one passes on only its final status, and an empty list leaves the defaults.
      if (newest?.status === 'inProgress') {
        this.state.turnId = newest.id
        this.state.status = 'running'
      } else if (isFinalStatus(newest?.status)) this.state.status = newest.status
      await this.moreHistory()
    })
  }

  disconnect(): void {
    const { context, state } = this
    // First of all, so that work still waiting finds itself out of date.
    context.epoch++
    context.interruptInteractions()
    context.pending.clear()
    context.client = null
    state.modelReady = false
    // A child that had already completed or failed keeps that status.
    if (context.active) state.status = 'interrupted'
  }
}
