import { join } from 'node:path'
import {
  type CloudEntryPhase,
  type CloudTransferSummary,
  failurePhases,
  isRunningPhase,
  transferItemsPageSize,
  transferTasksPageSize,
} from '../../../../common/drive/index.ts'
import { type Clock, newId } from '../../../../lib/pure/clock.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import { TaskDatabase } from './task-database.ts'
import type { CloudTransferEntry, CloudTransferTask, EntryPatch, NewTask, TaskTotals } from './task-records.ts'

export interface PageOptions {
  afterSeq?: number
  limit?: number
  phases?: readonly CloudEntryPhase[]
  kind?: CloudTransferEntry['kind']
}

const hasFailed = `phase IN (${failurePhases.map(phase => `'${phase}'`).join(', ')})`

const totalsQuery = `
  SELECT count(*) AS total,
    count(*) FILTER (WHERE kind = 'file') AS files,
    count(*) FILTER (WHERE kind = 'folder') AS folders,
    total(size) FILTER (WHERE phase != 'skipped') AS bytes,
    count(*) FILTER (WHERE phase = 'completed') AS done,
    total(sent) FILTER (WHERE phase != 'skipped') AS sent,
    count(*) FILTER (WHERE ${hasFailed}) AS failed,
    count(*) FILTER (WHERE phase = 'skipped') AS skipped
  FROM entries WHERE task = ?`

/** Written so that no filter can use an index: with one, every page would sort all the entries that are left. */
const pageQuery = `
  SELECT data FROM entries
  WHERE task = ?1 AND seq > ?2
    AND (?3 IS NULL OR kind = ?3)
    AND (?4 IS NULL OR phase IN (SELECT value FROM json_each(?4)))
  ORDER BY seq LIMIT ?5`

/** The upload tasks of one account, with one entry for each local file or folder. */
export class TransferTaskStore {
  /** The window lists 30 tasks three times a second, and all but one of them stand still. */
  private readonly totals = new Map<string, TaskTotals>()

  private constructor(
    private readonly database: TaskDatabase,
    readonly accountKey: string,
    private readonly clock: Clock,
  ) {}

  /** What was running when the last process ended is paused: nothing resumes by itself. */
  static async open(root: string, accountKey: string, clock: Clock): Promise<TransferTaskStore> {
    const database = await TaskDatabase.open(join(root, sha256Hex(accountKey)))
    const store = new TransferTaskStore(database, accountKey, clock)
    for (const { id, phase } of database.records<CloudTransferTask>('SELECT data FROM tasks')) {
      if (isRunningPhase(phase)) store.patchTask(id, { phase: 'paused', message: '上次传输已暂停，可以继续。' })
    }
    return store
  }

  create(fields: NewTask): CloudTransferTask {
    const identity = { id: newId(), owner: this.accountKey, createdAt: this.clock.now() }
    const task: CloudTransferTask = { ...fields, ...identity, phase: 'scanning', scanned: false }
    this.database.run('INSERT INTO tasks VALUES (?, ?, ?)', task.id, task.createdAt, JSON.stringify(task))
    return task
  }

  findTask(id: string): CloudTransferTask | undefined {
    return this.database.records<CloudTransferTask>('SELECT data FROM tasks WHERE id = ?', id)[0]
  }

  readTask(id: string): CloudTransferTask {
    const task = this.findTask(id)
    if (!task) throw new Error('Missing cloud task')
    return task
  }

  patchTask(id: string, patch: Partial<CloudTransferTask>): void {
    this.database.run('UPDATE tasks SET data = ? WHERE id = ?', JSON.stringify({ ...this.readTask(id), ...patch }), id)
  }

  list(offset = 0): CloudTransferSummary[] {
    const sql = 'SELECT data FROM tasks ORDER BY created DESC, id DESC LIMIT ? OFFSET ?'
    return this.database.records<CloudTransferTask>(sql, transferTasksPageSize, offset).map(task => this.summary(task))
  }

  summary(task: CloudTransferTask): CloudTransferSummary {
    const { id, name, destinationName, cleanupPending, phase, createdAt, message } = task
    const { requiredBytes, availableBytes, shortfallBytes } = task
    const totals = this.totals.get(id) ?? (this.database.all(totalsQuery, id)[0] as TaskTotals)
    this.totals.set(id, totals)
    const space = { requiredBytes, availableBytes, shortfallBytes }
    return { id, name, destinationName, cleanupPending, phase, createdAt, message, ...space, ...totals }
  }

  clearScan(taskId: string): void {
    this.totals.delete(taskId)
    this.database.run('DELETE FROM entries WHERE task = ?', taskId)
  }

  /** All of them or none. */
  append(taskId: string, entries: CloudTransferEntry[]): void {
    const sql = `INSERT INTO entries (kind, phase, parent, scanned, size, sent, data, task, seq)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`
    this.database.transaction(() => {
      for (const entry of entries) this.write(sql, taskId, entry)
    })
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
    const entry = { ...this.readEntry(taskId, seq), ...patch }
    const sql = `UPDATE entries SET kind = ?, phase = ?, parent = ?, scanned = ?, size = ?, sent = ?, data = ?
      WHERE task = ? AND seq = ?`
    this.write(sql, taskId, entry)
    return entry
  }

  page(taskId: string, { afterSeq = -1, limit = 200, phases, kind }: PageOptions = {}): CloudTransferEntry[] {
    return this.entries(pageQuery, taskId, afterSeq, kind ?? null, phases ? JSON.stringify(phases) : null, limit)
  }

  uiPage(taskId: string, offset = 0, failuresOnly = false): { entries: CloudTransferEntry[]; total: number } {
    const matching = `FROM entries WHERE task = ?${failuresOnly ? ` AND ${hasFailed}` : ''}`
    const sql = `SELECT data ${matching} ORDER BY seq LIMIT ? OFFSET ?`
    const [counted] = this.database.all<{ total: number }>(`SELECT count(*) AS total ${matching}`, taskId)
    return { entries: this.entries(sql, taskId, transferItemsPageSize, offset), total: counted?.total ?? 0 }
  }

  nextDirectory(taskId: string): CloudTransferEntry | undefined {
    const sql = `SELECT data FROM entries WHERE task = ? AND kind = 'folder' AND scanned = 0 ORDER BY seq LIMIT 1`
    return this.entries(sql, taskId)[0]
  }

  failureCounts(taskId: string): Record<string, number> {
    const sql = `SELECT phase, count(*) AS count FROM entries WHERE task = ? AND ${hasFailed} GROUP BY phase`
    const rows = this.database.all<{ phase: string; count: number }>(sql, taskId)
    return Object.fromEntries(rows.map(({ phase, count }) => [phase, count]))
  }

  close(): void {
    this.database.close()
  }

  private entries(sql: string, ...values: (string | number | null)[]): CloudTransferEntry[] {
    return this.database.records(sql, ...values)
  }

  private write(sql: string, taskId: string, entry: CloudTransferEntry): void {
    const { kind, phase, parent, scanned, size, sent, seq } = entry
    this.totals.delete(taskId)
    this.database.run(sql, kind, phase, parent, Number(scanned), size, sent, JSON.stringify(entry), taskId, seq)
  }
}
