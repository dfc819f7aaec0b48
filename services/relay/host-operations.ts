import { isDeepStrictEqual } from 'node:util'
import { HttpRefusal } from '../http/http-refusal.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import type { Receipt } from './schemas.ts'

/** The relay passes it on unread. The host checks it. */
export interface Operation {
  operation_id: string
  kind: string
  [field: string]: unknown
}

export interface RelayedOperation {
  operation: Operation
  /** `pending`: no claim has carried it, so it has certainly not run. */
  status: 'pending' | 'dispatched' | Receipt['status']
  result: Receipt['result']
}

interface OperationRow {
  body: string
  status: RelayedOperation['status']
  result: string
}

export const hostOperationTables = `
  CREATE TABLE relay_operations (
    host_id TEXT NOT NULL REFERENCES relay_hosts, id TEXT NOT NULL, body TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending', result TEXT NOT NULL DEFAULT '{}', UNIQUE (host_id, id));
  CREATE INDEX relay_open_operations ON relay_operations (host_id) WHERE status IN ('pending', 'dispatched')`

const isOpen = "status IN ('pending', 'dispatched')"

/** Each host's operations: stored first, then delivered one at a time, in order, until their receipts come. */
export class HostOperations {
  constructor(private readonly dependencies: RecordDependencies) {}

  /** A repeat is told how its operation stands now. */
  enqueue(hostId: string, operation: Operation, conflictCode = 'OPERATION_CONFLICT'): RelayedOperation {
    const known = this.find(hostId, operation.operation_id)
    if (known && !isDeepStrictEqual(lastingPart(known.operation), lastingPart(operation))) {
      throw new HttpRefusal(409, conflictCode, '该操作已有记录，请先核对原操作结果。')
    }
    if (known) return known
    const sql = 'INSERT INTO relay_operations (host_id, id, body) VALUES (?, ?, ?)'
    this.change(sql, hostId, operation.operation_id, JSON.stringify(operation))
    return { operation, status: 'pending', result: {} }
  }

  find(hostId: string, id: string): RelayedOperation | undefined {
    const sql = 'SELECT * FROM relay_operations WHERE host_id = ? AND id = ?'
    const row = this.dependencies.database.find<OperationRow>(sql, hostId, id)
    return row && operationOf(row)
  }

  /** The oldest that has no receipt. */
  findNext(hostId: string): RelayedOperation | undefined {
    const sql = `SELECT * FROM relay_operations WHERE host_id = ? AND ${isOpen} ORDER BY rowid LIMIT 1`
    const row = this.dependencies.database.find<OperationRow>(sql, hostId)
    return row && operationOf(row)
  }

  deliver(hostId: string): Operation | undefined {
    const next = this.findNext(hostId)
    if (next?.status === 'pending') {
      const sql = "UPDATE relay_operations SET status = 'dispatched' WHERE host_id = ? AND id = ?"
      this.change(sql, hostId, next.operation.operation_id)
    }
    return next?.operation
  }

  /** The first receipt stands. A host repeats all of them after a restart, also those of operations long forgotten. */
  receive(hostId: string, id: string, receipt: Receipt): void {
    if (this.find(hostId, id)?.status === 'dispatched') this.settle(hostId, id, receipt)
  }

  /** Also for a service that has found out what became of an uncertain one. Answers may be secret, and go now. */
  settle(hostId: string, id: string, { status, result }: Receipt): void {
    const hasAnswers = this.find(hostId, id)?.operation.answers !== undefined
    const sql = `
      UPDATE relay_operations SET status = ?, result = ?, body = json_remove(body, '$.answers')
      WHERE host_id = ? AND id = ?`
    this.change(sql, status, JSON.stringify(result), hostId, id)
    if (hasAnswers) this.dependencies.database.wipeDeleted()
  }

  /** Rejects what no claim has carried yet: one operation, or all of the host's. Returns whether there was any. */
  withdraw(hostId: string, code: string, id?: string): boolean {
    const sql = `
      UPDATE relay_operations SET status = 'rejected', result = ?, body = json_remove(body, '$.answers')
      WHERE host_id = ? AND id = coalesce(?, id) AND ${isOpen} AND status = 'pending'`
    const wasAny = this.change(sql, JSON.stringify({ code }), hostId, id ?? null)
    if (wasAny) this.dependencies.database.wipeDeleted()
    return wasAny
  }

  /** For a plan's run that is called off on its way: the host tells what it did, and starts nothing. */
  askOnlyForReceipt(hostId: string, id: string): void {
    const sql = `
      UPDATE relay_operations SET body = json_set(body, '$.plan_reconcile_only', json('true'))
      WHERE host_id = ? AND id = ? AND ${isOpen}`
    this.change(sql, hostId, id)
  }

  private change(sql: string, ...values: (string | null)[]): boolean {
    const changed = this.dependencies.database.run(sql, ...values)
    if (changed) this.dependencies.wakeups.wakeAll()
    return changed
  }
}

function operationOf({ body, status, result }: OperationRow): RelayedOperation {
  return { operation: JSON.parse(body), status, result: JSON.parse(result) }
}

function lastingPart(operation: Operation): unknown {
  return JSON.parse(JSON.stringify({ ...operation, answers: undefined, plan_reconcile_only: undefined }))
}
