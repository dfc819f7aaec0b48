import type { Clock } from '../../../../lib/pure/clock.ts'
import { keepNewest } from '../../../../lib/pure/ring.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'

const keptLimit = 100

/** Account, task, tab and lease epoch. */
export type FrameSubject = [accountKey: string, taskId: string, tabId: string | undefined, epoch: number]

/** A preview asks many times a second, so only the first failure of a subject and every tenth are logged. */
export class FrameFailures {
  /** The newest last. */
  readonly diagnostics: object[] = []
  private readonly counts = new Map<string, { count: number; first: number }>()

  constructor(private readonly clock: Clock) {}

  succeeded(subject: FrameSubject): void {
    this.counts.delete(associationOf(subject))
  }

  failed(subject: FrameSubject, phase: string, code: string): void {
    const association = associationOf(subject)
    const last = this.clock.now()
    const { count: before, first } = this.counts.get(association) ?? { count: 0, first: last }
    const count = before + 1
    keepNewest(this.counts, association, { count, first }, keptLimit)
    if (count !== 1 && count % 10 !== 0) return
    const record = { association, epoch: subject[3], phase, code, count, first, last, duration: last - first }
    if (this.diagnostics.push(record) > keptLimit) this.diagnostics.shift()
    console.info('[browser-preview]', record)
  }
}

const associationOf = (subject: FrameSubject) => sha256Hex(JSON.stringify(subject)).slice(0, 20)
