/*
 * Starts the tasks of a root thread's sub-agents and carries their results back to it. Every task
 * goes through `beginTask`, which starts a turn on the runner. When that turn ends, the runner's
 * `ended` event leads to `childEnded`, which posts a report to the root and then begins or cancels
 * what was waiting. Threads, turns and items live in the store, while the queue of waiting tasks
 * is held only in this object's memory.
 */
import type { AgentState, InputPart, ItemFields, RuntimeTurn } from '../../common/runtime/index.ts'
import type { Core } from '../core.ts'
import type { StoredThread } from '../store/threads.ts'
import type { LoadedThreads } from '../threads/loaded-threads.ts'
import { recordOf } from '../threads/thread-record.ts'
import { timeOrderedId } from '../time-ordered-id.ts'
import { cutMiddle } from '../turns/limits.ts'
import { announceFinished, newItem } from '../turns/live-item.ts'
import type { TurnRunner } from '../turns/turn-runner.ts'

export const rootPath = '/root'
/**
 * Bounds how much of a sub-agent's answer `stateOf` hands on, and so how much `childEnded` posts
 * to the root.
 */
const reportLimitBytes = 20_000

/** Told when a task that had to wait is begun or given up. */
type TaskListener = (outcome: 'submitted' | 'cancelled') => void

/** A root thread and its sub-agents, one level deep. Each sub-agent is a thread of its own in this process. */
export class AgentTree {
  /**
   * Keyed by the sub-agent's thread id, with the oldest task first.
   */
  private readonly waitingTasks = new Map<string, { input: InputPart[]; tell?: TaskListener }[]>()

  constructor(
    private readonly core: Core,
    private readonly runner: TurnRunner,
    private readonly loaded: LoadedThreads,
  ) {
    // Turns of root threads end here too. They have no parent to report to, so they are passed
    // over.
    runner.events.on('ended', (thread, turn) => {
      if (thread.parentThreadId) this.childEnded(thread, turn)
    })
  }

  spawn(root: StoredThread, taskName: string, displayName: string, input: InputPart[]): StoredThread {
    const { store, clock, connection } = this.core
    const agentPath = `${rootPath}/${taskName}`
    // Sub-agents that have ended count too, so a path such as `/root/qc` names one child of this
    // root for as long as that child is stored.
    if (store.threads.childrenOf(root.id).some(child => child.agentPath === agentPath)) {
      throw new Error(`There already is an agent ${taskName}. Give it a follow-up task, or choose another name.`)
    }
    // `beginTask` checks the limit as well, but only after the thread exists. Checking here keeps
    // a refused spawn from leaving a stored thread without a task.
    this.refuseBeyondLimit(root)
    // The child starts as a copy of the root. What must not carry over is overwritten: its
    // identity, its fork origin and the developer instructions meant for the root alone.
    const child = store.threads.create(
      {
        ...root,
        id: timeOrderedId(clock.now()),
        name: displayName,
        parentThreadId: root.id,
        agentPath,
        forkedFromId: null,
        settings: { ...root.settings, developerInstructions: null },
      },
      store.threads.toolsOf(root.id).filter(tool => tool.name !== 'get_subagent_summary'),
    )
    connection.notify('thread/started', { threadId: child.id, thread: recordOf(this.core, child) })
    this.beginTask(child, input)
    this.showActivity(child, 'started')
    return child
  }

  /** A task for an agent that is still at work waits for the end of that work. */
  followUp(child: StoredThread, input: InputPart[], tell?: TaskListener): 'submitted' | 'queued' {
    // `tell` is used only for a task that is queued. One that begins at once is reported by the
    // return value, or by the error that `beginTask` throws.
    const isBusy = this.runner.find(child.id) !== undefined
    if (isBusy) this.waitingTasks.set(child.id, [...(this.waitingTasks.get(child.id) ?? []), { input, tell }])
    else this.beginTask(child, input)
    this.showActivity(child, 'interacted')
    return isBusy ? 'queued' : 'submitted'
  }

  /** Returns false when the agent isn't at work, and so hears nothing. */
  steer(child: StoredThread, input: InputPart[]): boolean {
    const turn = this.runner.find(child.id)
    // An aborted turn may still be found while it winds down, but input given to it now would go
    // unheard.
    if (!turn || turn.signal.aborted) return false
    this.runner.steer(turn.key, { clientId: null, input })
    this.showActivity(child, 'interacted')
    return true
  }

  tellParent(child: StoredThread, text: string): void {
    this.runner.post(this.rootOf(child).id, `Message from the agent ${child.agentPath}:\n${text}`)
    this.showActivity(child, 'interacted')
  }

  /** Ends the thread's turn, and for a root those of all its sub-agents. Resolves when all have stopped. */
  async interrupt(threadId: string): Promise<void> {
    const ids = [threadId, ...this.core.store.threads.childrenOf(threadId).map(child => child.id)]
    // The queues are emptied before any turn is stopped. Otherwise a turn that completes in the
    // meantime would make `childEnded` begin the next waiting task.
    for (const id of ids) this.cancelWaitingTasks(id)
    await Promise.all(ids.map(id => this.runner.interrupt(id)))
  }

  /** Returns whether something came into the thread's inbox in time. */
  waitForMail(threadId: string, timeoutMs: number, signal: AbortSignal): Promise<boolean> {
    // This check and the subscription below run in one synchronous stretch, so no mail can slip in
    // between them.
    if (this.core.store.conversations.inbox(threadId).length > 0) return Promise.resolve(true)
    return new Promise(resolve => {
      // Whichever comes first of mail, timeout and abort settles the wait and removes the other
      // two. Timeout and abort both resolve to false; neither rejects.
      const settle = (hasMail: boolean) => {
        clearTimeout(timer)
        unsubscribe()
        signal.removeEventListener('abort', giveUp)
        resolve(hasMail)
      }
      const giveUp = () => settle(false)
      const timer = setTimeout(giveUp, timeoutMs)
      const unsubscribe = this.runner.events.on('mail', id => id === threadId && settle(true))
      signal.addEventListener('abort', giveUp)
    })
  }

  stateOf(child: StoredThread): AgentState {
    const turn = this.core.store.turns.latest(child.id)?.record
    if (!turn) return { status: 'pendingInit', message: null }
    if (turn.status === 'inProgress') return { status: 'running', message: null }
    if (turn.status === 'failed') return { status: 'errored', message: turn.error?.message ?? null }
    // Completed and interrupted turns keep their own status, and an interrupted one still hands on
    // what it had said so far.
    return { status: turn.status, message: this.lastWords(child.id, turn.id) }
  }

  private lastWords(threadId: string, turnId: string): string | null {
    for (const item of this.core.store.items.walk(threadId, turnId, 'desc')) {
      if (item.type === 'agentMessage') return cutMiddle(item.text, reportLimitBytes)
    }
    return null
  }

  private rootOf(child: StoredThread): StoredThread {
    return this.core.store.threads.read(child.parentThreadId ?? child.id)
  }

  private refuseBeyondLimit(root: StoredThread): void {
    const limit = root.settings.delegation?.maxChildren ?? 0
    // Only children with a turn on the runner count. With a limit of 2, one at work lets another
    // begin and two make this throw; without delegation settings the limit is 0 and every task is
    // refused.
    if (this.core.store.threads.childrenOf(root.id).filter(child => this.runner.find(child.id)).length >= limit) {
      throw new Error(`At most ${limit} agents may work at once. Wait for one to finish.`)
    }
  }

  /** A sub-agent never has other rights than its root has now, whatever it had at its last task. */
  private beginTask(child: StoredThread, input: InputPart[]): void {
    const root = this.rootOf(child)
    // The root's latest turn lends the task its settings and is recorded as the turn it belongs
    // to, so a follow-up takes the rights of the turn that is latest now.
    const rootTurn = this.core.store.turns.latest(root.id)
    if (!rootTurn) throw new Error('The root thread has no turn')
    this.refuseBeyondLimit(root)
    this.loaded.add(child.id)
    const settings = { ...child.settings, baseInstructions: root.settings.baseInstructions, roots: root.settings.roots }
    this.runner.start(
      { ...child, cwd: root.cwd, settings },
      rootTurn.settings,
      { clientId: null, input },
      rootTurn.turnId,
    )
  }

  private childEnded(child: StoredThread, turn: RuntimeTurn): void {
    // The state is read before a waiting task begins, because `stateOf` looks at the latest turn
    // and would then describe the new one.
    const { status, message } = this.stateOf(child)
    this.showActivity(child, turn.status === 'interrupted' ? 'interrupted' : 'completed')
    const report = `The agent ${child.agentPath} has ended its task (${status}).${message ? `\n${message}` : ''}`
    this.runner.post(this.rootOf(child).id, report)
    if (turn.status === 'completed') this.beginWaitingTask(child)
    else this.cancelWaitingTasks(child.id)
  }

  private beginWaitingTask(child: StoredThread): void {
    // One task is taken per completed turn. With two waiting, the second stays queued until the
    // turn of the first has ended.
    const task = this.waitingTasks.get(child.id)?.shift()
    if (!task) return
    try {
      this.beginTask(child, task.input)
      task.tell?.('submitted')
    } catch (error) {
      this.core.log('follow-up-failed', { error })
      task.tell?.('cancelled')
      // No turn began, so no end will come to move the queue on. The remaining tasks are given up
      // rather than left waiting.
      this.cancelWaitingTasks(child.id)
    }
  }

  private cancelWaitingTasks(childId: string): void {
    for (const task of this.waitingTasks.get(childId) ?? []) task.tell?.('cancelled')
    this.waitingTasks.delete(childId)
  }

  /** In the root's latest turn, even when that has ended: a sub-agent may outlast it. */
  private showActivity(child: StoredThread, kind: ItemFields['subAgentActivity']['kind']): void {
    const { store, clock } = this.core
    const rootTurn = store.turns.latest(this.rootOf(child).id)
    if (!rootTurn) return
    const fields = { agentThreadId: child.id, agentPath: child.agentPath ?? rootPath, kind }
    const item = newItem(timeOrderedId(clock.now()), 'subAgentActivity', 'completed', fields)
    store.items.save(rootTurn, item)
    announceFinished(this.core, rootTurn, item)
  }
}
