import { DesktopError, hasCode } from '../../../common/errors/index.ts'
import type { OperationReceipt, RemoteWorkspaceOperation } from '../../../common/remote/index.ts'
import { fieldsOf, isRecord } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { JournalFile } from './journal-file.ts'

export interface JournalEntry {
  input: RemoteWorkspaceOperation
  receipt: OperationReceipt
  /** The folder that was chosen for a new project. */
  directory?: string
}

const restartMessage = '电脑重新启动，请核对原操作结果；不会重复提交任务。'

/** Every operation that a host has ever begun, with its receipt. */
export class OperationJournal {
  readonly entries = new Map<string, JournalEntry>()
  private readonly file: JournalFile

  constructor(path: string) {
    this.file = new JournalFile(path)
  }

  async load(): Promise<void> {
    const stored = await this.file.read()
    if (stored === undefined) return this.save()
    if (!isRecord(stored) || !Object.values(stored).every(entry => isRecord(fieldsOf(entry).receipt))) {
      throw new Error('The journal of remote operations is damaged')
    }
    for (const [id, entry] of Object.entries(stored as Record<string, JournalEntry>)) {
      if (entry.receipt.status === 'prepared')
        entry.receipt = { status: 'uncertain', result: { message: restartMessage } }
      this.entries.set(id, entry)
    }
    await this.save()
  }

  /** Answers to questions may be secret, and nothing is ever executed from the journal, so they stay out of it. */
  async prepare({ answers: _answers, plan_reconcile_only: _probe, ...input }: RemoteWorkspaceOperation) {
    const entry: JournalEntry = { input, receipt: { status: 'prepared' } }
    this.entries.set(input.operation_id, entry)
    try {
      await this.save()
    } catch (error) {
      // Nothing has happened, so the next delivery may try again.
      this.entries.delete(input.operation_id)
      throw error
    }
    return entry
  }

  save(): Promise<void> {
    return this.file.write(Object.fromEntries(this.entries))
  }

  close(): Promise<void> {
    return this.file.close()
  }
}

export function failureReceipt({ input, directory }: JournalEntry, error: unknown): OperationReceipt {
  const isCoded = error instanceof DesktopError
  const isRefusal = input.kind === 'plan.run' ? hasCode(error, 'PLAN_INVALID_AUTHORIZATION') : isCoded
  const message = (error instanceof Error && cutText(error.message, 300)) || '执行结果尚未确认，请在电脑上核对。'
  return {
    status: isRefusal ? 'rejected' : 'uncertain',
    result: { code: isCoded ? error.code : 'REMOTE_UNCERTAIN', message, directory_created: directory !== undefined },
  }
}
