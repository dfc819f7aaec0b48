import { setImmediate } from 'node:timers/promises'
import type { CloudTransferEntry, CloudTransferTask, EntryPatch } from './task-records.ts'
import type { PageOptions, TransferTaskStore } from './task-store.ts'

/** Tells the window that something has changed. Unless forced, it is dropped when the last time was just now. */
export type Publish = (options?: { force: boolean }) => void

/** One task of a store. Every write is a patch, so a control and a run never undo each other's fields. */
export class TransferTask {
  constructor(
    readonly store: TransferTaskStore,
    readonly id: string,
    readonly publish: Publish,
  ) {}

  read(): CloudTransferTask {
    return this.store.readTask(this.id)
  }

  patch(patch: Partial<CloudTransferTask>): void {
    this.store.patchTask(this.id, patch)
    this.publish({ force: true })
  }

  pause(message?: string): void {
    this.store.pauseTask(this.id, message)
    this.publish({ force: true })
  }

  entry(seq: number): CloudTransferEntry {
    return this.store.readEntry(this.id, seq)
  }

  save(seq: number, patch: EntryPatch): CloudTransferEntry {
    const entry = this.store.update(this.id, seq, patch)
    this.publish()
    return entry
  }

  /** For what a later run can learn again from the source or the service. It doesn't wait for the disk. */
  saveProgress(seq: number, patch: EntryPatch): CloudTransferEntry {
    const entry = this.store.updateWithoutSync(this.id, seq, patch)
    this.publish()
    return entry
  }

  /** The event loop gets a turn after each page, so that a long task never holds up the window. */
  async *pages(options: PageOptions = {}): AsyncGenerator<CloudTransferEntry[]> {
    let page = this.store.page(this.id, options)
    while (page.length > 0) {
      yield page
      await setImmediate()
      page = this.store.page(this.id, { ...options, afterSeq: page.at(-1)?.seq })
    }
  }

  /** In small pages: a caller may write every entry without waiting for anything, and each write waits for the disk. */
  async *entries(options?: PageOptions): AsyncGenerator<CloudTransferEntry> {
    for await (const page of this.pages({ limit: 20, ...options })) yield* page
  }
}
