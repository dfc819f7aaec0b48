import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import type { InputPart, RuntimeItem, RuntimeTurn, TurnError } from '../../common/runtime/index.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import type { Core } from '../core.ts'
import { ModelFailure } from '../model/failure.ts'
import type { StoredThread, TurnSettings } from '../store/threads.ts'
import type { StoredTurn, TurnKey } from '../store/turns.ts'
import { withResolvedRoots } from '../threads/settings.ts'
import { timeOrderedId } from '../time-ordered-id.ts'
import { RpcError } from '../wire/rpc-error.ts'
import { ActiveTurn } from './active-turn.ts'
import { AgentLoop } from './agent-loop.ts'
import { announceFinished, newItem } from './live-item.ts'

/** How long a stopped tool may take to tidy up before its turn ends without it. */
const graceMs = 1000

const interruptedNote = 'The previous turn was interrupted before its work was finished.'
const recoveredNote = 'This turn was cut off and is now taken up again. Go on with the task from where you stopped.'

interface UserMessage {
  clientId: string | null
  input: InputPart[]
}

interface TurnEvents {
  /** Something came into the thread's inbox. */
  mail: [threadId: string]
  ended: [thread: StoredThread, turn: RuntimeTurn]
}

/** The turns that run in this process, at most one a thread. */
export class TurnRunner {
  readonly events = new Emitter<TurnEvents>()
  private readonly running = new Map<string, { turn: ActiveTurn; ended: Promise<void> }>()
  private isClosed = false

  constructor(private readonly core: Core) {}

  find(threadId: string): ActiveTurn | undefined {
    return this.running.get(threadId)?.turn
  }

  start(thread: StoredThread, settings: TurnSettings, message: UserMessage, rootTurnId: string | null): RuntimeTurn {
    const { store, clock, config } = this.core
    const key = { threadId: thread.id, turnId: timeOrderedId(clock.now()) }
    const threadSettings = withResolvedRoots({ ...thread.settings, ...settings }, thread.cwd, config)
    const { before, stored, item } = store.database.transaction(() => {
      this.refuseIfBusy(thread.id)
      const before = store.turns.latest(thread.id)
      const stored = store.turns.begin(key, settings, rootTurnId)
      const item = this.storeMessage(key, message)
      store.threads.configure(thread.id, thread.cwd, threadSettings)
      return { before, stored, item }
    })
    const note = before && before.record.status !== 'completed' ? this.noteOnCutOff(before, interruptedNote) : undefined
    this.launch({ ...thread, settings: threadSettings }, stored, note)
    announceFinished(this.core, key, item)
    return stored.record
  }

  /** Goes on under the same id, with the model and the permissions that the turn began with. */
  recover(thread: StoredThread, key: TurnKey): void {
    const { store } = this.core
    const stored = store.database.transaction(() => {
      this.refuseIfBusy(thread.id)
      return store.turns.reopen(key)
    })
    this.launch(thread, stored, this.noteOnCutOff(key, recoveredNote))
  }

  /** The message is shown at once, and heard by the model with its next request. */
  steer(key: TurnKey, message: UserMessage): void {
    const turn = this.find(key.threadId)
    if (turn?.key.turnId !== key.turnId || turn.signal.aborted) throw new RpcError(`turn is not running: ${key.turnId}`)
    const item = this.core.store.database.transaction(() => this.storeMessage(key, message))
    announceFinished(this.core, key, item)
    this.events.emit('mail', key.threadId)
  }

  /** A word from another agent. When no turn runs, it waits for the next. */
  post(threadId: string, text: string): void {
    const { turns, conversations } = this.core.store
    const latest = turns.latest(threadId)
    if (latest) conversations.post(latest, [{ type: 'text', text }], null)
    this.events.emit('mail', threadId)
  }

  /** Resolves once the turn has ended and the client has been told. */
  async interrupt(threadId: string): Promise<void> {
    const running = this.running.get(threadId)
    running?.turn.stop()
    await running?.ended
  }

  async close(): Promise<void> {
    this.isClosed = true
    await Promise.all([...this.running.keys()].map(threadId => this.interrupt(threadId)))
  }

  private refuseIfBusy(threadId: string): void {
    if (this.isClosed) throw new RpcError('The runtime is shutting down')
    if (this.core.store.turns.running(threadId)) throw new RpcError(`a turn is already running in thread ${threadId}`)
  }

  private storeMessage(key: TurnKey, { clientId, input }: UserMessage): RuntimeItem {
    const { store, clock } = this.core
    const item = newItem(timeOrderedId(clock.now()), 'userMessage', 'completed', { clientId, content: input })
    store.items.save(key, item)
    store.conversations.post(key, input, item.id)
    store.threads.noteActivity(key.threadId)
    return item
  }

  /** An answer that the model couldn't finish isn't in its conversation, but the user has read it and may refer to it. */
  private noteOnCutOff({ threadId, turnId }: TurnKey, note: string): string {
    for (const item of this.core.store.items.walk(threadId, turnId, 'desc')) {
      if (item.type === 'reasoning' || item.type === 'userMessage') continue
      // Once its calls run or its turn ends, an answer is in the conversation.
      if (item.type !== 'agentMessage' || item.phase === 'final_answer') break
      return `${note} The user has seen this much of your answer:\n\n${item.text}`
    }
    return note
  }

  private launch(thread: StoredThread, stored: StoredTurn, note: string | undefined): void {
    const turn = new ActiveTurn(this.core, thread, stored)
    this.core.connection.notify('turn/started', { threadId: thread.id, turn: stored.record })
    // If even its end can't be stored, the process goes down with the rejection, and the turn is found abandoned.
    this.running.set(thread.id, { turn, ended: this.run(turn, note) })
  }

  private async run(turn: ActiveTurn, note: string | undefined): Promise<void> {
    const graceIsOver = once(turn.signal, 'abort').then(() => delay(graceMs))
    let error: TurnError | null = null
    try {
      await Promise.race([this.work(turn, note), graceIsOver])
    } catch (thrown) {
      if (!turn.signal.aborted) error = this.turnErrorOf(thrown)
    }
    this.end(turn, error)
  }

  private async work(turn: ActiveTurn, note: string | undefined): Promise<void> {
    const { conversations } = this.core.store
    const loop = await AgentLoop.prepare(this.core, turn, note)
    let goesOn = true
    while (goesOn) goesOn = (await loop.step()) || conversations.inbox(turn.key.threadId).length > 0
  }

  private end(turn: ActiveTurn, error: TurnError | null): void {
    const { store, connection } = this.core
    const status = error ? 'failed' : turn.signal.aborted ? 'interrupted' : 'completed'
    if (error) turn.stop()
    turn.closeItems(status)
    this.running.delete(turn.key.threadId)
    // The client isn't told: it sees the process go, and may then recover the turn.
    if (this.isClosed && status === 'interrupted') {
      store.turns.abandon(turn.key)
      return
    }
    const { record } = store.turns.end(turn.key, status, error)
    if (error) connection.notify('error', { ...turn.key, error, willRetry: false })
    connection.notify('turn/completed', { threadId: turn.key.threadId, turn: record })
    this.events.emit('ended', turn.thread, record)
  }

  private turnErrorOf(thrown: unknown): TurnError {
    if (thrown instanceof ModelFailure) {
      return { message: thrown.message, divurErrorInfo: thrown.kind, additionalDetails: thrown.details }
    }
    this.core.log('turn-failed', { error: thrown })
    return { message: messageOf(thrown), divurErrorInfo: 'other', additionalDetails: null }
  }
}
