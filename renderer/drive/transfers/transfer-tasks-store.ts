/*
 * Keeps the state of the transfer dialog: a page of tasks, the selected one and, while they are
 * open, a page of its entries. Whatever changes the query goes through ask, which drops the
 * current cycle and starts a new one, so late answers are recognised and ignored. Notices from the
 * desktop repeat the reads of the current cycle after a delay, with one read at a time. Controls
 * run beside this and share only the error text with the reads.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import {
  type CloudTransferControl,
  type CloudTransferItem,
  type CloudTransferSummary,
  transferItemsPageSize,
  transferTasksPageSize,
} from '../../../common/drive/index.ts'
import { askDesktop, Store } from '../../base/index.ts'

/** What is asked for. Any change of it makes the answers that are on their way worthless. */
interface Query {
  taskOffset: number
  taskId?: string
  itemOffset: number
  failuresOnly: boolean
  itemsOpen: boolean
}

interface TransferTasksState extends Query {
  tasks: CloudTransferSummary[]
  /** Whether this page of tasks has been read. */
  loaded: boolean
  items: CloudTransferItem[]
  itemTotal: number
  /** "Skip" and "keep both" go to every conflict of the task. */
  appliesToAll: boolean
  /** The entry whose message is shown. */
  expandedSeq?: number
  busy: boolean
  error: string
}

/** The reads for one query. */
interface Cycle {
  /**
   * Set from the list request until the entries are in as well, so both count as one read.
   */
  reading?: boolean
  /**
   * A refresh was due during the read, whose answer may already be out of date.
   */
  wantsAnother?: boolean
  /**
   * Present only while a refresh is scheduled.
   */
  cancelTimer?: () => void
}

interface TransferTasksDependencies {
  desktop: Pick<DesktopApi, 'cloudTransferTasks' | 'onCloudTransfersChanged'>
  initialTaskId?: string
}

const refreshDelayMs = 300
const unreadable = '无法读取传输状态。'
/**
 * Spread into the state whenever the task changes. It leaves failuresOnly out, so the filter
 * outlasts a change of task.
 */
const noItems = {
  items: [],
  itemTotal: 0,
  itemOffset: 0,
  itemsOpen: false,
  expandedSeq: undefined,
  appliesToAll: false,
}

export class TransferTasksStore extends Store<TransferTasksState> {
  private readonly desktop: TransferTasksDependencies['desktop']
  private cycle: Cycle = {}
  /**
   * The message left by the latest read, or empty. Comparing it with the shown error tells whether
   * that error came from a read.
   */
  private readFailure = ''

  constructor({ desktop, initialTaskId }: TransferTasksDependencies) {
    const flags = { loaded: false, failuresOnly: false, busy: false }
    super({ ...noItems, ...flags, tasks: [], taskOffset: 0, taskId: initialTaskId, error: '' })
    this.desktop = desktop
  }

  protected override onStart(): void {
    // The callback looks up the cycle when a notice arrives, so it serves the query of that
    // moment. Subscribing comes before the first read, so a change during that read leads to
    // another.
    this.endWithView(this.desktop.onCloudTransfersChanged(() => this.refreshSoon(this.cycle)))
    this.ask({})
  }

  select(taskId: string): void {
    if (taskId !== this.state.taskId) this.ask({ ...noItems, taskId, error: '' })
  }

  /**
   * Dropping taskId makes readTasks choose the first task of the new page. Open entries stay open,
   * unlike in select, and loaded goes back to false so that the empty state waits for the answer.
   */
  turnTaskPage(step: 1 | -1): void {
    const taskOffset = this.state.taskOffset + step * transferTasksPageSize
    this.ask({ ...noItems, itemsOpen: this.state.itemsOpen, taskId: undefined, taskOffset, loaded: false })
  }

  turnItemPage(step: 1 | -1): void {
    this.ask({ itemOffset: this.state.itemOffset + step * transferItemsPageSize })
  }

  toggleItems(): void {
    this.ask({ itemsOpen: !this.state.itemsOpen })
  }

  /**
   * Goes back to the first page, since an offset into the full list means nothing in the filtered
   * one.
   */
  showItems({ failuresOnly }: { failuresOnly: boolean }): void {
    this.ask({ itemsOpen: true, failuresOnly, itemOffset: 0 })
  }

  setAppliesToAll(appliesToAll: boolean): void {
    // Set directly and not through ask: nothing that is read depends on it.
    this.set({ appliesToAll })
  }

  toggleMessage(seq: number): void {
    this.set({ expandedSeq: this.state.expandedSeq === seq ? undefined : seq })
  }

  /** The new state comes with the runner's notice, not with the answer. */
  async control(action: CloudTransferControl, item?: CloudTransferItem): Promise<void> {
    const { taskId, busy, appliesToAll } = this.state
    if (!taskId || busy) return
    const toAll = appliesToAll && item?.phase === 'conflict' && (action === 'skip' || action === 'keep-both')
    // An action on the whole task has no item, so the target is undefined and the spread adds
    // nothing to the request.
    const target = toAll ? { all: true } : item && { seq: item.seq }
    this.set({ busy: true, error: '' })
    const request = { kind: 'control', taskId, action, ...target } as const
    const result = await askDesktop(() => this.desktop.cloudTransferTasks(request), '操作未完成。')
    // Applied without asking isCurrent: busy has to be released even if another task was selected
    // meanwhile.
    this.set(result.ok ? { busy: false } : { busy: false, error: result.message })
  }

  /**
   * The old timer is cancelled and the cycle replaced before the change is set. An answer still on
   * its way then fails isCurrent, and a new read starts at once, without the delay.
   */
  private ask(change: Partial<TransferTasksState>): void {
    this.cycle.cancelTimer?.()
    this.cycle = {}
    this.set(change)
    void this.refresh(this.cycle)
  }

  private refreshSoon(cycle: Cycle): void {
    // A pending timer is kept and not pushed back, so a steady stream of notices cannot put off
    // the read for ever. It clears itself on firing, or no later notice could set another.
    cycle.cancelTimer ??= this.timers.after(refreshDelayMs, () => {
      cycle.cancelTimer = undefined
      void this.refresh(cycle)
    })
  }

  private async refresh(cycle: Cycle): Promise<void> {
    // During a read this notes the wish for another and returns; otherwise it wipes an old wish
    // before a new read begins. However many calls come in meanwhile, one further read follows.
    cycle.wantsAnother = cycle.reading
    if (cycle.reading) return
    cycle.reading = true
    await this.readTasks(cycle)
    cycle.reading = false
    if (cycle.wantsAnother && this.isCurrent(cycle)) this.refreshSoon(cycle)
  }

  private async readTasks(cycle: Cycle): Promise<void> {
    const { taskOffset: offset, taskId, itemsOpen } = this.state
    const result = await askDesktop(() => this.desktop.cloudTransferTasks({ kind: 'list', offset }), unreadable)
    if (!this.isCurrent(cycle)) return
    if (!result.ok) return this.endRead(result.message)
    const { tasks } = result.value
    // With no task chosen, the first one becomes part of the query, so the list is read once more
    // under a new cycle, this time with its entries if they are open.
    if (!taskId && tasks[0]) return this.ask({ tasks, loaded: true, taskId: tasks[0].id })
    this.set({ tasks, loaded: true })
    if (taskId && itemsOpen) await this.readItems(cycle, taskId)
    else this.endRead()
  }

  private async readItems(cycle: Cycle, taskId: string): Promise<void> {
    const { itemOffset: offset, failuresOnly } = this.state
    const request = { kind: 'items', taskId, offset, failuresOnly } as const
    const result = await askDesktop(() => this.desktop.cloudTransferTasks(request), unreadable)
    // Checked after each wait, because the user may have moved on or closed the dialog in the
    // meantime.
    if (!this.isCurrent(cycle)) return
    if (!result.ok) return this.endRead(result.message)
    const { items, total: itemTotal } = result.value
    // What this page showed has been dealt with, and there is more on the one before.
    if (items.length === 0 && offset > 0) return this.turnItemPage(-1)
    this.set({ items, itemTotal })
    this.endRead()
  }

  /** A read that succeeds takes away the failure of the one before, but not that of a control. */
  private endRead(failure = ''): void {
    // If a read failed with A and A is still shown, the next success clears it. If a control has
    // since put B there, B differs from readFailure and stays.
    if (failure || this.state.error === this.readFailure) this.set({ error: failure })
    this.readFailure = failure
  }

  private isCurrent(cycle: Cycle): boolean {
    return cycle === this.cycle && !this.ended
  }
}
