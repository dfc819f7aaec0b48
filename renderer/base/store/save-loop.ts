import type { BridgeResult } from '../../../common/bridge/index.ts'

interface SaveLoopDependencies {
  /** Writes the whole record as it is now. */
  write: () => Promise<BridgeResult<unknown>>
  onSettled: (lastResult: BridgeResult<unknown>) => void
}

/** Writes a small record, one write at a time. What changes meanwhile goes with the next; a failure leaves it unsaved. */
export class SaveLoop {
  private dirty = false
  private writing = false

  constructor(private readonly dependencies: SaveLoopDependencies) {}

  markChanged(): void {
    this.dirty = true
  }

  async save(): Promise<void> {
    if (this.writing || !this.dirty) return
    this.writing = true
    let result: BridgeResult<unknown>
    do {
      this.dirty = false
      result = await this.dependencies.write()
    } while (result.ok && this.dirty)
    this.dirty ||= !result.ok
    this.writing = false
    this.dependencies.onSettled(result)
  }
}
