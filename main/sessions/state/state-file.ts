import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { BulkSealer } from '../../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { isRecord } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { type DesktopState, emptyDesktopState } from './desktop-state.ts'
import { StateEncoder } from './state-encoder.ts'

const fileName = 'desktop-state.encrypted'
const deferredSaveMs = 400
const retryMs = 10_000

interface StateFileDependencies {
  /** The account's runtime home. */
  home: string
  sealer: BulkSealer
  data: DesktopState
  /** For the failure of a save that nobody waits for. */
  onError(error: unknown): void
}

/** Fails for a file that is there but can't be read, so that nobody comes to save over it. */
export async function readDesktopState(home: string, sealer: BulkSealer): Promise<DesktopState> {
  const bytes = await unlessMissing(readFile(join(home, fileName)))
  const stored: unknown = bytes ? JSON.parse(await sealer.decrypt(bytes)) : {}
  if (!isRecord(stored)) throw new Error('The desktop state is no record')
  return { ...emptyDesktopState(), ...stored }
}

/** Saves one account's state to that account's file, whoever is signed in by then. */
export class StateFile {
  private readonly encoder = new StateEncoder()
  private readonly writes = new SerialQueue()
  private readonly timers = new Timers()
  private cancelTimer: (() => void) | undefined
  private isRetryDue = false
  private isDirty = false

  constructor(private readonly dependencies: StateFileDependencies) {
    // Paid for while loading, so that the first save is as short as any other.
    this.encoder.encode(dependencies.data)
  }

  /** For entries of the state that their new holder changes in place. */
  lend(...entries: object[]): void {
    for (const entry of entries) this.encoder.lend(entry)
  }

  /** Saves the state as it is at this moment. */
  async save(): Promise<void> {
    const { home, sealer, data } = this.dependencies
    const parts = this.encoder.encode(data)
    this.cancelTimer?.()
    this.cancelTimer = undefined
    this.isDirty = false
    await this.writes.run(async () => {
      try {
        await writeAtomic(join(home, fileName), file => sealer.encryptInto(file, joinedUpTo(MiB, parts)))
      } catch (error) {
        this.isDirty = true
        this.retryLater()
        throw error
      }
    })
  }

  saveInBackground(): void {
    this.save().catch(this.dependencies.onError)
  }

  /** For frequent small changes: a burst of them is saved once. */
  saveSoon(): void {
    this.isDirty = true
    this.cancelTimer ??= this.timers.after(deferredSaveMs, () => this.saveInBackground())
  }

  idle(): Promise<void> {
    return this.writes.idle()
  }

  async close(): Promise<void> {
    this.timers.close()
    await this.idle()
    if (this.isDirty) await this.save()
  }

  /** What the window shows as kept reaches a disk that has room again, though nobody may change anything for hours. */
  private retryLater(): void {
    if (this.isRetryDue) return
    this.isRetryDue = true
    this.timers.after(retryMs, () => {
      this.isRetryDue = false
      if (this.isDirty) this.saveInBackground()
    })
  }
}

/** The same bytes in pieces of about that size, each made when it is asked for. */
function* joinedUpTo(sizeBytes: number, parts: readonly Buffer[]): Generator<Buffer> {
  let start = 0
  let gatheredBytes = 0
  for (const [index, part] of parts.entries()) {
    gatheredBytes += part.length
    if (gatheredBytes < sizeBytes && index < parts.length - 1) continue
    yield Buffer.concat(parts.slice(start, index + 1))
    start = index + 1
    gatheredBytes = 0
  }
}
