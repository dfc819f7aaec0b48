/*
 * Holds the child threads of one root and keeps their drivers up to date. A child becomes known
 * through `sync`, through a notification or because a caller asks for it; these paths meet in
 * `ensure`, which starts one load per thread. A load registers the entry, restores the driver and
 * then replays what was queued meanwhile, after which notifications go straight to the driver.
 * When a sync or a load fails, `recoverLater` orders another sync. Read marks live in the object
 * that the session passes in, so they are changed in place and then persisted.
 */
import type { AgentReadState, AgentTreeNode, ConversationState } from '../../../../common/conversation/index.ts'
import type { ControlReceipt, RuntimeNotification, RuntimeThread } from '../../../../common/runtime/index.ts'
import type { Clock } from '../../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { SingleFlight } from '../../../../lib/pure/waiting/single-flight.ts'
import { Timers } from '../../../../lib/waiting/timers.ts'
import { childAgentMetadata } from '../child-metadata.ts'
import { checkedLink, type RootLink, readAllPages } from '../root-link.ts'
import { type AgentControlRequest, ControlReceipts } from './control-receipts.ts'
import { markCompleted, normalizeReadState } from './read-marks.ts'
import { type ChildAgentDriver, nodeOf, type TreeEntry } from './tree-entry.ts'

export interface AgentTreeDependencies<Driver> extends RootLink {
  clock: Clock
  create(threadId: string): Driver
  /** The session's own marks, by child thread id. The tree changes them in place. */
  readState: Record<string, AgentReadState>
  persistRead(): void
  ensureSymbol(threadId: string): void
}

/**
 * Reaching `children` or `loads` makes `ensure` throw, while full queues lead to a new sync. Once
 * `refused` is full, further foreign threads are still turned away, but they are read again
 * whenever they are named.
 */
const limits = { children: 1000, loads: 32, queues: 32, queueLength: 256, refused: 256, receiptsShown: 30 }
/**
 * Successive failures wait 1, 2, 4, 8, 16 and then 30 seconds, since the doubled 32 is cut to the
 * longest delay.
 */
const recoveryDelayMs = { first: 1000, longest: 30_000 }

export const notInTree = () => new Error('AGENT_NOT_IN_TREE')

/** A root's view of its children: finds them, leads their notifications to their drivers, and controls them. */
export class AgentTree<Driver extends ChildAgentDriver = ChildAgentDriver> {
  /**
   * Null while no child is selected, as when the root is shown.
   */
  selectedThreadId: string | null = null
  /** Only a sync that succeeds clears it. */
  loadError: string | undefined

  private readonly link: RootLink
  private readonly receipts: ControlReceipts
  /**
   * A child is in here from `register` on, before its history is restored. Whether it is ready for
   * notifications depends on `loads` as well.
   */
  private readonly entries = new Map<string, TreeEntry<Driver>>()
  /**
   * Running loads by thread id, so that simultaneous callers wait for the same one.
   */
  private readonly loads = new Map<string, Promise<TreeEntry<Driver> | undefined>>()
  /**
   * Notifications for threads that can't take them yet, in the order of their arrival. The load
   * that replays them also removes them.
   */
  private readonly queued = new Map<string, RuntimeNotification[]>()
  /**
   * Threads found to be no children. Their later notifications are dropped without another
   * request.
   */
  private readonly refused = new Set<string>()
  private readonly syncing = new SingleFlight<void>()
  private readonly timers = new Timers()
  /**
   * While `cancel` is set, a retry is pending and no second one is ordered.
   */
  private recovery: { delayMs: number; cancel?: () => void } = { delayMs: recoveryDelayMs.first }
  private isObserved = false
  /**
   * Numbers the observed selections, so that one which waited too long can tell that it was
   * overtaken.
   */
  private selectionCount = 0
  private disposed = false

  constructor(private readonly dependencies: AgentTreeDependencies<Driver>) {
    this.link = checkedLink(dependencies, () => this.disposed, 'AGENT_CONNECTION_CHANGED')
    this.receipts = new ControlReceipts(this.link)
  }

  summaries(): AgentTreeNode[] {
    return Array.from(this.entries.values(), nodeOf).sort((one, other) => one.agentPath.localeCompare(other.agentPath))
  }

  get drivers(): Driver[] {
    return Array.from(this.entries.values(), ({ driver }) => driver)
  }

  get selectedState(): ConversationState | null {
    return this.entries.get(this.selectedThreadId ?? '')?.driver.state ?? null
  }

  get controlReceipts(): ControlReceipt[] {
    return this.receipts.all.slice(-limits.receiptsShown)
  }

  sync(): Promise<void> {
    const { rpc, rootThreadId, changed } = this.link
    return this.syncing.run(async () => {
      try {
        const filter = { ancestorThreadId: rootThreadId, modelProviders: [] }
        const threads = await readAllPages('AGENT', paging => rpc('thread/list', { ...filter, ...paging }))
        // The children are loaded one after another, so a long list can't fill the load limit by
        // itself. Passing the listed record spares `register` a `thread/read`.
        for (const thread of threads) await this.ensure(thread.id, thread)
      } catch (error) {
        // A failed load has already called this. The second call finds `cancel` set and orders no
        // further timer.
        this.recoverLater()
        throw error
      }
      this.loadError = undefined
      // A retry still pending is pointless after a success, and the next failure starts again at
      // one second.
      this.recovery.cancel?.()
      this.recovery = { delayMs: recoveryDelayMs.first }
      changed()
    })
  }

  /** Loads the child when it isn't known yet. */
  async driver(threadId: string): Promise<Driver> {
    const entry = await this.ensure(threadId)
    await this.link.check()
    if (!entry) throw notInTree()
    return entry.driver
  }

  /** `observed`: the user is looking, so what the selected child says counts as read. */
  async select(threadId: string | null, observed: boolean): Promise<void> {
    if (!observed) {
      // The window names the one that it last showed, and another may have been chosen since.
      this.isObserved = false
      return
    }
    const selection = ++this.selectionCount
    if (threadId === null) await this.sync()
    else await this.driver(threadId)
    await this.link.check()
    // If child A is chosen as number 1 and child B as number 2 while A still loads, A finds 1 !==
    // 2 here and leaves B selected.
    if (selection !== this.selectionCount) return
    this.selectedThreadId = threadId
    this.isObserved = true
    // Choosing a child while observed counts as reading it. The marks are saved only if there was
    // something unread.
    const read = this.entries.get(threadId ?? '')?.read
    if (read?.unread.length) {
      read.unread = []
      this.dependencies.persistRead()
    }
    this.link.changed()
  }

  /** Delivers or queues before its first wait, so that the runtime's order is kept. */
  async notification(message: RuntimeNotification): Promise<void> {
    const params = fieldsOf(message.params)
    // Some notifications carry the id directly, others inside a `thread` object.
    const threadId = params.threadId ?? fieldsOf(params.thread).id
    if (this.disposed || typeof threadId !== 'string' || this.refused.has(threadId)) return
    // A loading child may already have an entry. Delivering to it now would overtake its queued
    // messages and reach a driver that is still restoring.
    const entry = this.loads.has(threadId) ? undefined : this.entries.get(threadId)
    if (entry) return this.deliver(entry, message)
    if (threadId !== this.link.rootThreadId) return this.enqueue(threadId, message)
    // The root's own messages aren't delivered here. They serve to discover the children that they
    // name.
    for (const childId of childrenNamedIn(message)) await this.ensure(childId)
  }

  nodeChanged(threadId: string): void {
    const entry = this.entries.get(threadId)
    if (!entry) return
    // Moves the last activity forward, which `nodeOf` reports. Ids without an entry are ignored.
    entry.updatedAt = this.dependencies.clock.now()
    this.link.changed()
  }

  async control(request: AgentControlRequest): Promise<ControlReceipt> {
    const { rootThreadId, check } = this.link
    await check()
    if (request.rootThreadId !== rootThreadId) throw notInTree()
    // Loading the driver also proves that the target belongs to this root, because it throws for a
    // foreign thread. The root itself accepts nothing but an interrupt.
    if (request.targetThreadId !== rootThreadId) await this.driver(request.targetThreadId)
    else if (request.operation !== 'interrupt') throw notInTree()
    return this.receipts.send(request)
  }

  refreshReceipts(force = false): Promise<void> {
    return this.receipts.refresh(force)
  }

  dispose(): void {
    // Taken before the entries are cleared, as the getter builds its list from them.
    const { drivers } = this
    // Set first, so that a load failing because of the shutdown no longer orders a retry.
    this.disposed = true
    this.timers.close()
    for (const held of [this.entries, this.queued, this.refused, this.receipts]) held.clear()
    for (const driver of drivers) driver.disconnect()
  }

  /** Returns nothing for a thread that is no child. */
  private async ensure(threadId: unknown, record?: RuntimeThread): Promise<TreeEntry<Driver> | undefined> {
    const { rootThreadId, check } = this.link
    if (typeof threadId !== 'string' || threadId === rootThreadId || this.refused.has(threadId)) return undefined
    const known = this.entries.get(threadId)
    if (known) {
      await check()
      // A call without a usable record, such as one from `driver`, keeps the metadata from before.
      known.metadata = childAgentMetadata(record, rootThreadId) ?? known.metadata
      this.dependencies.ensureSymbol(threadId)
      return known
    }
    if (!this.loads.has(threadId)) {
      if (this.loads.size >= limits.loads || this.entries.size >= limits.children) {
        throw new Error('AGENT_PROJECTION_LIMIT')
      }
      // `load` runs to its first wait before this line stores the promise. Its cleanup comes after
      // that wait, so it can't delete the entry before it is set.
      this.loads.set(threadId, this.load(threadId, record))
    }
    return this.loads.get(threadId)
  }

  private async load(threadId: string, record?: RuntimeThread): Promise<TreeEntry<Driver> | undefined> {
    try {
      const entry = await this.register(threadId, record)
      if (!entry) return undefined
      await entry.driver.restore()
      await this.link.check()
      this.catchUp(entry)
      return entry
    } catch (error) {
      // Removes a half-loaded child, so that the next `ensure` loads it from the start instead of
      // finding a driver without history.
      this.entries.get(threadId)?.driver.disconnect()
      this.entries.delete(threadId)
      this.recoverLater()
      throw error
    } finally {
      // In the same step as the catching up: a notification in between would be queued and never delivered.
      this.queued.delete(threadId)
      this.loads.delete(threadId)
    }
  }

  private async register(threadId: string, record?: RuntimeThread): Promise<TreeEntry<Driver> | undefined> {
    const { rpc, check, rootThreadId } = this.link
    const { readState, ensureSymbol, create } = this.dependencies
    await check()
    // Only threads that weren't in a listing need this request.
    const thread = record ?? (await rpc('thread/read', { threadId, includeTurns: false })).thread
    const metadata = childAgentMetadata(thread, rootThreadId)
    if (!metadata) {
      if (this.refused.size < limits.refused) this.refused.add(threadId)
      return undefined
    }
    ensureSymbol(threadId)
    const read = normalizeReadState(readState[threadId])
    const entry = { metadata, driver: create(threadId), read, updatedAt: metadata.updatedAt }
    // The entry and the session must share this object. With a copy, later marks would change the
    // entry and never be persisted.
    readState[threadId] = read
    this.entries.set(threadId, entry)
    return entry
  }

  /**
   * Has no wait inside, so that nothing can arrive between the replay and the cleanup in `load`.
   * Restored messages are marked first; those already in the stored marks don't become unread
   * again.
   */
  private catchUp(entry: TreeEntry<Driver>): void {
    const { items } = entry.driver.state
    for (const { id, type, status } of items) {
      if (type === 'agentMessage' && status === 'completed') markCompleted(entry.read, id, this.isWatched(entry))
    }
    this.dependencies.persistRead()
    const restored = new Set(items.map(({ id }) => id))
    for (const message of this.queued.get(entry.metadata.threadId) ?? []) {
      const { turnId, itemId } = fieldsOf(message.params)
      // Restored item ids have the form `turnId:itemId`. If `t1:i1` was restored, a queued delta
      // for item i1 of turn t1 is skipped, since its text could otherwise appear twice. Other
      // messages are replayed even for restored items.
      const isRepeat = isDelta(message) && restored.has(`${turnId}:${itemId}`)
      if (!isRepeat) this.deliver(entry, message)
    }
    this.link.changed()
  }

  private async enqueue(threadId: string, message: RuntimeNotification): Promise<void> {
    const queue = this.queued.get(threadId) ?? []
    // Full means 256 messages for this thread, or 32 other queues when this thread has none yet.
    const isFull = queue.length >= limits.queueLength || (queue.length === 0 && this.queued.size >= limits.queues)
    // The end of an item makes up for its deltas. Without the end of its turn, the child would seem to run for good.
    const isNeeded = this.loads.has(threadId) && !isDelta(message)
    // With 256 messages waiting on a running load, another delta is dropped, while an
    // `item/completed` is kept as number 257.
    if (!isFull || isNeeded) this.queued.set(threadId, [...queue, message])
    if (isFull) {
      this.loadError = '子任务事件较多，正在重新同步。'
      return this.sync()
    }
    // Starts the load that will replay the queue, or joins the running one. For a thread that is
    // no child, that load discards the queue.
    await this.ensure(threadId)
  }

  /**
   * Stays synchronous so that messages reach the driver in order. The id is built in the same form
   * as restored item ids, so a message seen both ways is marked once.
   */
  private deliver(entry: TreeEntry<Driver>, message: RuntimeNotification): void {
    entry.driver.notification(message)
    if (message.method === 'item/completed' && message.params.item?.type === 'agentMessage') {
      const id = `${message.params.turnId}:${message.params.item.id}`
      if (markCompleted(entry.read, id, this.isWatched(entry))) this.dependencies.persistRead()
    }
    this.nodeChanged(entry.metadata.threadId)
  }

  /**
   * Both parts are needed: a selected child in a window that nobody observes still collects unread
   * messages.
   */
  private isWatched({ metadata }: TreeEntry): boolean {
    return this.isObserved && this.selectedThreadId === metadata.threadId
  }

  private recoverLater(): void {
    if (this.disposed) return
    const { recovery } = this
    this.loadError = '子任务记录同步未完成，正在重新连接。'
    recovery.cancel ??= this.timers.after(recovery.delayMs, () => {
      // A new object without `cancel` replaces the old one before the sync starts, so that a
      // failure of that sync can order the next try with twice the delay.
      this.recovery = { delayMs: Math.min(recovery.delayMs * 2, recoveryDelayMs.longest) }
      // A sync that fails shows its error and orders the next one.
      this.sync().catch(() => {})
    })
    this.link.changed()
  }
}

/**
 * Ignores case, so it matches a final `/delta` as well as a name that ends in `Delta`.
 */
function isDelta({ method }: RuntimeNotification): boolean {
  return /delta$/i.test(method)
}

function childrenNamedIn({ method, params }: RuntimeNotification): Iterable<string> {
  if (method !== 'item/started' && method !== 'item/completed') return []
  if (params.item?.type === 'subAgentActivity') return [params.item.agentThreadId]
  // The set keeps a receiver that is listed twice from being ensured twice.
  return params.item?.type === 'collabAgentToolCall' ? new Set(params.item.receiverThreadIds) : []
}
