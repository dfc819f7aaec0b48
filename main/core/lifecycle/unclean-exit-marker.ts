import { rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

/** A file that is there while the application runs: who finds it at the start comes after a crash. */
export class UncleanExitMarker {
  private readonly path: string

  constructor(folder: string) {
    this.path = join(folder, 'session.active')
  }

  /** Returns whether the previous run left its marker. */
  async start(): Promise<boolean> {
    const left = await unlessMissing(stat(this.path))
    await writeAtomic(this.path, 'active\n')
    return left !== undefined
  }

  finish(): Promise<void> {
    return rm(this.path, { force: true })
  }
}
