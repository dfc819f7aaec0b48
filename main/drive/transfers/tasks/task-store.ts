/*
 * Keeps the tasks and their entries in one SQLite database per account, each as a JSON record
 * beside the few columns that SQL filters, sorts or sums by. Reads parse the JSON; writes merge a
 * patch into the stored record and write it back whole. Two maps in memory go with the tables:
 * running totals per task, which each entry write must adjust, and pauses that couldn't be
 * written, which are laid over tasks as they are read. Code that changes entries has to keep the
 * totals in step or drop them, so that the next reader counts afresh.
 */
import { join } from 'node:path'
import {
  type CloudEntryPhase,
  type CloudTransferSummary,
  isRunningPhase,
  transferItemsPageSize,
  transferTasksPageSize,
} from '../../../../common/drive/index.ts'
import { type Clock, newId } from '../../../../lib/pure/clock.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import { TaskDatabase } from './task-database.ts'
import type { CloudTransferEntry, CloudTransferTask, EntryPatch, NewTask, TaskTotals } from './task-records.ts'
import { hasFailed, tally, totalsQuery } from './task-totals.ts'

/**
 * Filters that are left out don't restrict; an empty `phases` list, however, matches nothing.
 */
export interface PageOptions {
  afterSeq?: number
  limit?: number
  phases?: readonly CloudEntryPhase[]
  kind?: CloudTransferEntry['kind']
}

/** Written so that no filter can use an index: with one, every page would sort all the entries that are left. */
const pageQuery = `
  SELECT data FROM entries
  WHERE task = ?1 AND seq > ?2
    AND (?3 IS NULL OR kind = ?3)
    AND (?4 IS NULL OR phase IN (SELECT value FROM json_each(?4)))
  ORDER BY seq LIMIT ?5`

/** The upload tasks of one account, with one entry for each local file or folder. */
export class TransferTaskStore {
  /** Queried once and then kept up with each write: the window asks three times a second, and 50,000 rows take 50 ms. */
  private readonly totals = new Map<string, TaskTotals>()
  /** Those that the disk had no room for. A new process pauses what was running anyway. */
  private readonly unsavedPauses = new Map<string, Partial<CloudTransferTask>>()

  private constructor(
    private readonly database: TaskDatabase,
    readonly accountKey: string,
    private readonly clock: Clock,
  ) {}

  /** What was running when the last process ended is paused: nothing resumes by itself. */
  static open(root: string, accountKey: string, clock: Clock): Promise<TransferTaskStore> {
    // The hash gives each account a folder of its own, whatever characters its key contains.
    return TaskDatabase.open(join(root, sha256Hex(accountKey)), database => {
      const store = new TransferTaskStore(database, accountKey, clock)
      for (const { id, phase } of database.records<CloudTransferTask>('SELECT data FROM tasks')) {
        // Only the task's record changes. Its entries keep phases such as `uploading`, from which
        // a later run can go on.
        if (isRunningPhase(phase)) store.patchTask(id, { phase: 'paused', message: '上次传输已暂停，可以继续。' })
      }
      return store
    })
  }

  create(fields: NewTask): CloudTransferTask {
    const identity = { id: newId(), owner: this.accountKey, createdAt: this.clock.now() }
    // `fields` is spread first, so the identity and the starting phase can't be overridden by the
    // caller.
    const task: CloudTransferTask = { ...fields, ...identity, phase: 'scanning', scanned: false }
    this.database.run('INSERT INTO tasks VALUES (?, ?, ?)', task.id, task.createdAt, JSON.stringify(task))
    return task
  }

  findTask(id: string): CloudTransferTask | undefined {
    return this.tasks('SELECT data FROM tasks WHERE id = ?', id)[0]
  }

  readTask(id: string): CloudTransferTask {
    const task = this.findTask(id)
    if (!task) throw new Error('Missing cloud task')
    return task
  }

  patchTask(id: string, patch: Partial<CloudTransferTask>): void {
    // readTask already includes an unsaved pause, so the next patch that succeeds also writes that
    // pause, unless it sets the same fields itself. Only then may the pause be forgotten: if the
    // write throws, the next line isn't reached. A member patched to undefined disappears in the
    // JSON.
    this.database.run('UPDATE tasks SET data = ? WHERE id = ?', JSON.stringify({ ...this.readTask(id), ...patch }), id)
    this.unsavedPauses.delete(id)
  }

  /** Never fails: a task that has stopped must not show as running because the disk is full. */
  pauseTask(id: string, message?: string): void {
    // Without a message the spread adds nothing, and a message stored earlier stays.
    const patch: Partial<CloudTransferTask> = { phase: 'paused', ...(message && { message }) }
    try {
      this.patchTask(id, patch)
    } catch (error) {
      console.error('A paused transfer could not be recorded:', error)
      this.unsavedPauses.set(id, patch)
    }
  }

  list(offset = 0): CloudTransferSummary[] {
    // The id breaks ties between tasks created in the same millisecond; otherwise a task could
    // show up on two pages or on none.
    const sql = 'SELECT data FROM tasks ORDER BY created DESC, id DESC LIMIT ? OFFSET ?'
    return this.tasks(sql, transferTasksPageSize, offset).map(task => this.summary(task))
  }

  summary(task: CloudTransferTask): CloudTransferSummary {
    const { id, name, destinationName, cleanupPending, phase, createdAt, message } = task
    const { requiredBytes, availableBytes, shortfallBytes } = task
    const space = { requiredBytes, availableBytes, shortfallBytes }
    return { id, name, destinationName, cleanupPending, phase, createdAt, message, ...space, ...this.totalsOf(id) }
  }

  clearScan(taskId: string): void {
    // Dropped, not set to zero: the next totalsOf counts what the table really holds, even if the
    // deletion fails.
    this.totals.delete(taskId)
    this.database.run('DELETE FROM entries WHERE task = ?', taskId)
  }

  /** All of them or none. They don't wait for the disk, since a scan that didn't end starts over. */
  append(taskId: string, entries: CloudTransferEntry[]): void {
    const sql = `INSERT INTO entries (kind, phase, parent, scanned, size, sent, data, task, seq)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`
    // Must come before the inserts. If nothing is cached yet, counting afterwards would include
    // the new rows, and the tally below would add them a second time.
    const totals = this.totalsOf(taskId)
    this.database.withoutSync(() =>
      this.database.transaction(() => {
        for (const entry of entries) this.write(sql, taskId, entry)
      }),
    )
    // Reached only once the transaction has succeeded, so a batch that is rolled back leaves the
    // totals as they were.
    for (const entry of entries) tally(totals, entry, 1)
  }

  findEntry(taskId: string, seq: number): CloudTransferEntry | undefined {
    return this.entries('SELECT data FROM entries WHERE task = ? AND seq = ?', taskId, seq)[0]
  }

  readEntry(taskId: string, seq: number): CloudTransferEntry {
    const entry = this.findEntry(taskId, seq)
    if (!entry) throw new Error('Missing cloud entry')
    return entry
  }

  update(taskId: string, seq: number, patch: EntryPatch): CloudTransferEntry {
    const before = this.readEntry(taskId, seq)
    // Fetched before the write, as in append: a first count made afterwards would already hold the
    // new values.
    const totals = this.totalsOf(taskId)
    const entry = { ...before, ...patch }
    const sql = `UPDATE entries SET kind = ?, phase = ?, parent = ?, scanned = ?, size = ?, sent = ?, data = ?
      WHERE task = ? AND seq = ?`
    this.write(sql, taskId, entry)
    // The old share goes out and the new one comes in, whichever fields the patch touched. With
    // `sent` going from 3 to 7, the total changes by -3 + 7 = 4.
    tally(totals, before, -1)
    tally(totals, entry, 1)
    return entry
  }

  updateWithoutSync(taskId: string, seq: number, patch: EntryPatch): CloudTransferEntry {
    return this.database.withoutSync(() => this.update(taskId, seq, patch))
  }

  /** In one commit, since each commit holds the main thread until the disk has answered. */
  updateAll(taskId: string, seqs: number[], patch: EntryPatch): void {
    try {
      this.database.transaction(() => {
        for (const seq of seqs) this.update(taskId, seq, patch)
      })
    } catch (error) {
      // The rollback restores the rows, but the updates before the failure have already been
      // tallied. Dropping the totals makes the next reader count again.
      this.totals.delete(taskId)
      throw error
    }
  }

  /**
   * Pages go on from the last seq seen, not from an offset, so entries that leave the filter
   * between two pages don't shift the rest. The default of -1 lets seq 0 through.
   */
  page(taskId: string, { afterSeq = -1, limit = 200, phases, kind }: PageOptions = {}): CloudTransferEntry[] {
    return this.entries(pageQuery, taskId, afterSeq, kind ?? null, phases ? JSON.stringify(phases) : null, limit)
  }

  uiPage(taskId: string, offset = 0, failuresOnly = false): { entries: CloudTransferEntry[]; total: number } {
    // INDEXED BY makes SQLite reject the query if it can't use that index, so a change to
    // `entry_phase` or to the failure condition has to keep them matching.
    const matching = failuresOnly ? `INDEXED BY entry_phase WHERE ${hasFailed} AND task = ?1` : 'WHERE task = ?1'
    // The inner query picks the seqs of one page; only for those does the outer one fetch the
    // records. The offset counts matching entries: with failures at 1, 3, 5 and so on, offset 50
    // starts at 101.
    const sql = `SELECT data FROM entries WHERE task = ?1
      AND seq IN (SELECT seq FROM entries ${matching} ORDER BY seq LIMIT ?2 OFFSET ?3) ORDER BY seq`
    const { total, failed } = this.totalsOf(taskId)
    return { entries: this.entries(sql, taskId, transferItemsPageSize, offset), total: failuresOnly ? failed : total }
  }

  nextDirectory(taskId: string): CloudTransferEntry | undefined {
    // The lowest seq comes first, and a folder's seq is lower than those of its contents, so
    // parents are listed before their subfolders. Undefined means that no folder is left to list.
    const sql = `SELECT data FROM entries WHERE task = ? AND kind = 'folder' AND scanned = 0 ORDER BY seq LIMIT 1`
    return this.entries(sql, taskId)[0]
  }

  /**
   * A phase that no entry is in has no key, rather than a zero.
   */
  failureCounts(taskId: string): Record<string, number> {
    const sql = `SELECT phase, count(*) AS count FROM entries WHERE task = ? AND ${hasFailed} GROUP BY phase`
    const rows = this.database.all<{ phase: string; count: number }>(sql, taskId)
    return Object.fromEntries(rows.map(({ phase, count }) => [phase, count]))
  }

  close(): void {
    this.database.close()
  }

  private totalsOf(taskId: string): TaskTotals {
    const totals = this.totals.get(taskId) ?? (this.database.all(totalsQuery, taskId)[0] as TaskTotals)
    // Callers get the cached object itself, and `tally` changes it in place. A copy here would
    // leave the cache behind.
    this.totals.set(taskId, totals)
    return totals
  }

  private tasks(sql: string, ...values: (string | number)[]): CloudTransferTask[] {
    const stored = this.database.records<CloudTransferTask>(sql, ...values)
    return stored.map(task => ({ ...task, ...this.unsavedPauses.get(task.id) }))
  }

  private entries(sql: string, ...values: (string | number | null)[]): CloudTransferEntry[] {
    return this.database.records(sql, ...values)
  }

  private write(sql: string, taskId: string, entry: CloudTransferEntry): void {
    // Both the INSERT and the UPDATE name their columns in this order, ending with task and seq; a
    // new column has to go into both statements and here. The columns repeat what the JSON holds,
    // and this one path keeps them equal. `scanned` becomes 0 or 1, as SQLite has no boolean type.
    const { kind, phase, parent, scanned, size, sent, seq } = entry
    this.database.run(sql, kind, phase, parent, Number(scanned), size, sent, JSON.stringify(entry), taskId, seq)
  }
}
