/*
 * Keeps the traffic between a phone and a desktop host: commands go out, receipts and task
 * snapshots come back. A command is stored, handed out by `deliver` until a receipt fills its row,
 * and then read through `findReceipt`. Commands and snapshots are in the database, while
 * inspections wait in memory and are lost in a restart.
 */
import type { RecordDependencies } from '../store/record-dependencies.ts'
import type { CommandReceipt, TaskSnapshot } from './schemas.ts'

export interface Command {
  command_id: string
  task_id: string
  kind: 'start' | 'stop' | 'continue'
  node_id: string
  workspace: string
  text?: string
  session_id?: string
  sequence: number
}

export interface Inspection {
  task_id: string
  session_id: string
  sequence: number
}

export const phoneTaskTables = `
  CREATE TABLE relay_commands (
    host_id TEXT NOT NULL REFERENCES relay_hosts, id TEXT NOT NULL, body TEXT NOT NULL, receipt TEXT, UNIQUE (host_id, id));
  CREATE TABLE relay_tasks (
    host_id TEXT NOT NULL REFERENCES relay_hosts, id TEXT NOT NULL, sequence INTEGER NOT NULL, snapshot TEXT NOT NULL,
    PRIMARY KEY (host_id, id))`

/** For a desktop that has opened one folder: the phone's commands, and the snapshots of its tasks. */
export class PhoneTasks {
  /**
   * By host id, oldest first.
   */
  private readonly inspections = new Map<string, Inspection[]>()

  constructor(private readonly dependencies: RecordDependencies) {}

  enqueue(hostId: string, command: Command): void {
    // A repeated `command_id` changes nothing: the first body stays, and so does a receipt that is
    // already there.
    const sql = 'INSERT OR IGNORE INTO relay_commands (host_id, id, body) VALUES (?, ?, ?)'
    this.dependencies.database.run(sql, hostId, command.command_id, JSON.stringify(command))
  }

  /** The host publishes that session as a task for a while. */
  inspect(hostId: string, inspection: Inspection): void {
    this.inspections.set(hostId, [...(this.inspections.get(hostId) ?? []), inspection])
  }

  /** A command comes with every claim until its receipt is here; an inspection once. */
  deliver(hostId: string): { command?: Command; inspect_task?: Inspection } {
    const sql = 'SELECT body AS json FROM relay_commands WHERE host_id = ? AND receipt IS NULL ORDER BY rowid LIMIT 1'
    // The oldest command without a receipt holds back those behind it. `shift` takes the
    // inspection out of the stored list, so a claim whose reply gets lost loses it.
    return { command: this.findJson(sql, hostId), inspect_task: this.inspections.get(hostId)?.shift() }
  }

  receiveReceipt(hostId: string, id: string, receipt: CommandReceipt): void {
    // The first receipt stands. That includes the `uncertain` of `abandonCommands`, which a later
    // receipt from the host doesn't replace.
    const sql = 'UPDATE relay_commands SET receipt = ? WHERE host_id = ? AND id = ? AND receipt IS NULL'
    this.dependencies.database.run(sql, JSON.stringify(receipt), hostId, id)
  }

  /** For a host that is switched off. It isn't recorded which of them a claim has carried. */
  abandonCommands(hostId: string): void {
    const sql = 'UPDATE relay_commands SET receipt = ? WHERE host_id = ? AND receipt IS NULL'
    this.dependencies.database.run(sql, JSON.stringify({ status: 'uncertain' }), hostId)
  }

  findReceipt(hostId: string, id: string): CommandReceipt | undefined {
    // Undefined both for an unknown command and for one still waiting for its receipt.
    return this.findJson('SELECT receipt AS json FROM relay_commands WHERE host_id = ? AND id = ?', hostId, id)
  }

  receiveSnapshot(hostId: string, taskId: string, snapshot: TaskSnapshot): void {
    // Snapshots may arrive late or twice. With sequence 7 stored, 5 and another 7 are ignored and
    // 8 replaces it.
    const sql = `
      INSERT INTO relay_tasks VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE
      SET sequence = excluded.sequence, snapshot = excluded.snapshot WHERE excluded.sequence > sequence`
    this.dependencies.database.run(sql, hostId, taskId, snapshot.sequence, JSON.stringify(snapshot))
  }

  findSnapshot(hostId: string, taskId: string): TaskSnapshot | undefined {
    return this.findJson('SELECT snapshot AS json FROM relay_tasks WHERE host_id = ? AND id = ?', hostId, taskId)
  }

  private findJson<Value>(sql: string, ...values: string[]): Value | undefined {
    const json = this.dependencies.database.find<{ json: string | null }>(sql, ...values)?.json
    // A missing row and a null column both give undefined.
    return json ? JSON.parse(json) : undefined
  }
}
