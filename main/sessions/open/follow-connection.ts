import {
  type ConversationState,
  type FinalStatus,
  isFinalStatus,
  isRecovering,
} from '../../../common/conversation/index.ts'
import { isAnswerInDoubt, markAnswered } from '../../../common/questions/index.ts'
import { type AgentConnection, reduceExecutionReceipt } from '../../agent/index.ts'
import { drain, drainableHead, schedule } from '../queue/index.ts'
import type { SessionContext } from '../session-context.ts'
import { setReceipt } from '../state/desktop-state.ts'
import { abandonSteers, settleMessage } from './messages-in-doubt.ts'

/** Writes what a connection tells into the state of the account that opened it, and never into a later one's. */
export class ConnectionFollower {
  private readonly fence

  constructor(
    private readonly context: SessionContext,
    private readonly connection: AgentConnection,
    private readonly openedAs: string,
  ) {
    this.fence = context.stateFence()
  }

  /** Before the history is loaded. */
  followEvents(): void {
    const { context, connection } = this
    const { data, events } = context
    connection.events.on('diagnostic', context.report)
    this.on('telemetry', (event, key) => events.emit('telemetry', event, key))
    this.on('error-report', report => {
      events.emit('error-report', { ...report, conversationId: report.conversationId ?? this.sessionId })
    })
    this.on('execution-status', event => {
      const stored = data.sessionExecutions?.[this.sessionId]
      const receipt = reduceExecutionReceipt(stored, event)
      if (receipt === stored) return
      setReceipt(data, this.sessionId, receipt)
      // A message that is about to leave is saved in a moment anyway, and would wait for this save too.
      if (event.kind === 'started' && !event.turnId) context.saveSoon()
      else context.saveInBackground()
    })
    this.on('user-message-consumed', clientId => {
      const record = connection.userMessages[clientId]
      if (record && settleMessage(record, 'accepted')) context.saveSoon()
    })
    this.on('user-message-accepted', (clientId, text) => this.messageAccepted(clientId, text))
    this.on('agent-change', () => {
      events.emit('change')
      const { sessionId } = this
      // A sub-agent that outlasts the turn holds the queue back, and no turn's end comes after it to move that on. How
      // the turn ended no longer counts: if badly, the queue was paused then, and the user has resumed it.
      if (data.cloudQueues?.[sessionId] || drainableHead(context, sessionId)) {
        schedule(context, sessionId, drain).catch(context.report)
      }
    })
    this.on('interactions', immediate => (immediate ? context.saveInBackground() : context.saveSoon()))
    this.on('change', () => this.settleAnswers())
  }

  /** Once it is loaded: how an earlier turn ended is no news. */
  followStatus(): void {
    const { context, connection } = this
    let lastStatus = connection.state.status
    this.on('change', () => {
      const { status, recovery, workspace } = connection.state
      // It closes itself when the sign-in can't be checked, and has then lost its conversation.
      if (!workspace && !context.loader.isClosing) context.opener.forget(connection)
      // A recovery may yet bring the turn back.
      const seen = isRecovering(recovery) ? undefined : status
      const hasEnded = isFinalStatus(seen) && seen !== lastStatus
      lastStatus = seen ?? lastStatus
      if (isFinalStatus(seen) && abandonSteers(connection.userMessages, seen)) context.saveSoon()
      context.events.emit('connection-change', connection)
      if (hasEnded) this.turnEnded(seen)
      else context.events.emit('change')
    })
  }

  private get sessionId(): string {
    return this.context.idOf(this.connection) ?? this.openedAs
  }

  private readonly on: AgentConnection['events']['on'] = (name, listener) =>
    this.connection.events.on(name, (...values) => {
      if (this.fence.holds) listener(...values)
    })

  private messageAccepted(clientId: string, text: string): void {
    const { context, sessionId } = this
    context.data.userMessageTimes ??= {}
    context.data.userMessageTimes[sessionId] = Math.floor(context.clock.now() / 1000)
    context.saveSoon()
    context.events.emit('browser-user-message', sessionId, clientId, text)
    context.events.emit('telemetry', { name: 'message_sent', conversation_id: sessionId }, clientId)
  }

  private settleAnswers(): void {
    const { interactions, items } = this.connection.state
    const isShown = (id?: string) => id && items.some(({ type, clientId }) => type === 'userMessage' && clientId === id)
    const arrived = Object.values(interactions?.answers ?? {}).filter(
      answer => isAnswerInDoubt(answer) && isShown(answer.clientUserMessageId),
    )
    for (const answer of arrived) markAnswered(answer)
    if (arrived.length > 0) this.context.saveInBackground()
  }

  private turnEnded(status: FinalStatus): void {
    const { context, sessionId } = this
    const { state, projectId } = this.connection
    context.data.attention[sessionId] = { kind: status, id: context.newId(), read: false }
    context.saveInBackground()
    context.events.emit('change')
    context.events.emit('local-turn-completed', {
      sessionId,
      status,
      name: context.data.locals.find(({ id }) => id === sessionId)?.name ?? '',
      projectId,
      cwd: state.workspace?.path,
      artifacts: artifactsOf(state),
      finishedAt: new Date(context.clock.now()).toISOString(),
    })
    schedule(context, sessionId).catch(context.report)
  }
}

function artifactsOf({ items }: ConversationState): string[] {
  const files = items.flatMap(({ deliverables = [], fileChange }) => [...deliverables, ...(fileChange?.changes ?? [])])
  return [...new Set(files.map(({ path }) => path))]
}
