/*
 * Keeps a sealed tally of the bytes spent per UTC day and refuses an upload that would pass the
 * daily limit.
 */
import * as v from 'valibot'
import { readSealedJson, type Sealer, writeSealedJson } from '../../../lib/files/sealed-store.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { KiB, MiB } from '../../../lib/pure/sizes.ts'
import { UploadPostponed } from './upload-failures.ts'

const dailyBytes = 8 * MiB
const hourMs = 60 * 60_000
const storedBudget = v.fallback(v.object({ day: v.string(), bytes: v.number() }), { day: '', bytes: 0 })

/** How much has been sent on this UTC day, across restarts. */
export class UploadBudget {
  private spent: v.InferOutput<typeof storedBudget> | undefined

  constructor(
    private readonly path: string,
    private readonly sealer: Sealer,
    private readonly clock: Clock,
  ) {}

  /** Before the sending, so that an attempt that fails counts too. */
  async spend(bytes: number): Promise<void> {
    // The file is read once per instance; after that the tally in memory counts. A file that is
    // missing, unreadable or of another shape starts the tally at zero.
    this.spent ??= v.parse(storedBudget, await readSealedJson(this.path, this.sealer, 4 * KiB).catch(() => undefined))
    const day = new Date(this.clock.now()).toISOString().slice(0, 10)
    const total = (this.spent.day === day ? this.spent.bytes : 0) + bytes
    // Thrown before the tally changes, so a refusal costs nothing. With 7 MiB spent, 1 MiB more
    // still fits and 2 MiB don't.
    if (total > dailyBytes) throw new UploadPostponed('DAILY_BUDGET_REACHED', hourMs)
    this.spent = { day, bytes: total }
    await writeSealedJson(this.path, this.sealer, this.spent)
  }
}
