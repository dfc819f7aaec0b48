/*
 * Keeps one call scope at a time, for the current turn, and a short history of audit records.
 * Asking for the scope of another turn retires the previous one first, so its listeners run before
 * the new scope exists.
 */
import type { ExecutionPermission } from '../../../../common/settings/index.ts'
import { BrowserCallScope } from './browser-call-scope.ts'

const maxAuditRecords = 100

/** A browser action that full control approved without asking. */
export interface BrowserAuditRecord {
  source: 'permission_mode'
  permission: ExecutionPermission
  permissionRevision: number
  taskId: string
  turnId: string
  callId: string
  tool: string
  action: unknown
  at: number
}

/** What a connection keeps from one browser call to the next. */
export class BrowserCalls {
  readonly audit: BrowserAuditRecord[] = []
  private scope: BrowserCallScope | undefined

  constructor(private readonly onAudit: (record: BrowserAuditRecord) => void) {}

  scopeOf(turnId: string): BrowserCallScope {
    if (this.scope?.turnId !== turnId) this.retire()
    this.scope ??= new BrowserCallScope(turnId)
    return this.scope
  }

  retire(): void {
    const { scope } = this
    // Cleared before the listeners run, so one that calls scopeOf gets a fresh scope, not the
    // retired one.
    this.scope = undefined
    scope?.retire()
  }

  addToAudit(record: BrowserAuditRecord): void {
    // push returns the new length, so the 101st record drops the oldest.
    if (this.audit.push(record) > maxAuditRecords) this.audit.shift()
    this.onAudit(record)
  }
}
