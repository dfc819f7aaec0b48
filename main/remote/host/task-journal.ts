import * as v from 'valibot'
import { JournalFile } from '../bridge/journal-file.ts'

const task = v.object({
  /** Of its submission. Empty for a task that wasn't started from the phone. */
  key: v.string(),
  sessionId: v.optional(v.string()),
  sequence: v.number(),
})

const commandReceipt = v.variant('status', [
  v.object({ status: v.literal('prepared') }),
  v.object({ status: v.literal('accepted'), session_id: v.string() }),
  v.object({ status: v.literal('uncertain'), message: v.optional(v.string()) }),
])

const storedJournal = v.object({ tasks: v.record(v.string(), task), commands: v.record(v.string(), commandReceipt) })

export type PhoneTask = v.InferOutput<typeof task>
export type CommandReceipt = v.InferOutput<typeof commandReceipt>

/** The phone's tasks, and every command that a host has ever begun. */
export class TaskJournal {
  readonly tasks = new Map<string, PhoneTask>()
  readonly commands = new Map<string, CommandReceipt>()
  private readonly file: JournalFile

  constructor(path: string) {
    this.file = new JournalFile(path)
  }

  async load(): Promise<void> {
    const empty = { tasks: {}, commands: {} }
    const { tasks, commands } = v.parse(v.optional(storedJournal, empty), await this.file.read())
    for (const [id, it] of Object.entries(tasks)) this.tasks.set(id, it)
    for (const [id, receipt] of Object.entries(commands)) {
      this.commands.set(id, receipt.status === 'prepared' ? { status: 'uncertain' } : receipt)
    }
    await this.save()
  }

  /** A session that the phone names becomes a task. The phone drops snapshots that count from below what it has seen. */
  noteTask(id: string, sessionId: string | undefined, sequence = 0): PhoneTask | undefined {
    if (sessionId && !this.tasks.has(id)) this.tasks.set(id, { key: '', sessionId, sequence: 0 })
    const known = this.tasks.get(id)
    if (known && Number.isSafeInteger(sequence)) known.sequence = Math.max(known.sequence, sequence)
    return known
  }

  save(): Promise<void> {
    return this.file.write({ tasks: Object.fromEntries(this.tasks), commands: Object.fromEntries(this.commands) })
  }

  close(): Promise<void> {
    return this.file.close()
  }
}
