import type { ControlReceipt } from '../../common/runtime/index.ts'
import type { Database } from './database.ts'
import { isAlive } from './owner.ts'

/** What became of each action that the client took on an agent of a tree. */
export class ControlReceipts {
  constructor(
    private readonly database: Database,
    private readonly owner: string,
  ) {}

  find(rootThreadId: string, clientActionId: string): ControlReceipt | undefined {
    const row = this.database.get<ControlReceipt & { owner: string }>(
      `SELECT client_action_id AS clientActionId, target_thread_id AS targetThreadId, status, owner
       FROM control_receipts WHERE thread_id = :rootThreadId AND client_action_id = :clientActionId`,
      { rootThreadId, clientActionId },
    )
    if (!row) return undefined
    const { owner, ...receipt } = row
    // A queue ends with its process, and so does the turn that was being stopped.
    if (receipt.status === 'queued' && !isAlive(owner)) return { ...receipt, status: 'cancelled' }
    if (receipt.status === 'stopping' && !isAlive(owner)) return { ...receipt, status: 'stopped' }
    return receipt
  }

  save(rootThreadId: string, { clientActionId, targetThreadId, status }: ControlReceipt): void {
    this.database.run(
      'REPLACE INTO control_receipts VALUES (:rootThreadId, :clientActionId, :targetThreadId, :status, :owner)',
      { rootThreadId, clientActionId, targetThreadId, status, owner: this.owner },
    )
  }
}
