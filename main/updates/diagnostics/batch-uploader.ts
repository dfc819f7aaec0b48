/*
 * Sends one bounded round of stored batches at a time. Files are opened one by one and handed to
 * the sender, and what the service answered is then settled on disk. An owner whose upload failed
 * gets a back-off, and its files are skipped while that runs, without delaying the other owner.
 * Ids that were taken or rejected stay in memory, so that a caller can ask after a round how one
 * event fared.
 */
import type { Fence } from '../../../common/fence.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import type { BatchSender } from './batch-sender.ts'
import { EventIds } from './event-ids.ts'
import type { ObservationBatch, QueueFiles } from './queue-files.ts'
import { type BackOff, backOffAfter, uploadErrorOf } from './upload-failures.ts'

const batchesPerRound = 10
const legacyBackOffMs = 5 * 60_000
const earlyPauseMs = 60_000

/** Takes the queue's files to the service, and remembers how each owner's uploads have fared. */
export class BatchUploader {
  readonly acknowledged = new EventIds()
  readonly rejected = new EventIds()
  lastSentAt: string | undefined
  lastError: string | undefined
  private readonly backOffs = new Map<string, BackOff>()
  /** Files whose events the service didn't know yet. With hundreds of them, each look costs time. */
  private readonly earlyFiles = new Set<string>()
  private earlyPause: Cooldown | undefined

  constructor(
    private readonly files: QueueFiles,
    private readonly sender: BatchSender,
    private readonly clock: Clock,
  ) {}

  readonly noteStorageFailure = (): undefined => {
    this.lastError = 'LOCAL_STORAGE_UNAVAILABLE'
  }

  forgetNetworkFailures(): void {
    for (const [owner, { isNetworkFailure }] of this.backOffs) {
      if (isNetworkFailure) this.backOffs.delete(owner)
    }
  }

  /** The account's files, then nobody's. Returns whether more is due than one round sends. */
  async sendRound(currentOwner: string, fence: Fence): Promise<boolean> {
    // The first round finds no pause and starts one. A file put aside as early is skipped until
    // the first round after that minute, when the set is emptied and the file is tried again.
    if (!this.earlyPause?.isRunning) {
      this.earlyFiles.clear()
      this.earlyPause = new Cooldown(this.clock, earlyPauseMs)
    }
    let sent = 0
    for (const owner of new Set([currentOwner, ''])) {
      if (this.backOffs.get(owner)?.pause.isRunning) continue
      for (const name of await this.files.namesOf(owner)) {
        if (this.earlyFiles.has(name)) continue
        const batch = await this.files.open(name, owner).catch(this.noteStorageFailure)
        // The account may have changed or the queue closed while the file was being opened, so
        // this must come before anything is sent.
        if (!fence.holds) return false
        if (!batch) continue
        // Checked once an eleventh file has opened, so true means that there is something left to
        // send. Early files don't count towards the ten.
        if (sent === batchesPerRound) return true
        const outcome = await this.sendFile(name, batch, fence)
        if (outcome === 'stop') break
        if (outcome === 'early') this.earlyFiles.add(name)
        else sent++
      }
    }
    return false
  }

  /** `early`: the service knows none of its events yet, which holds up no other file. After `stop` all of them wait. */
  private async sendFile(name: string, batch: ObservationBatch, fence: Fence): Promise<'sent' | 'early' | 'stop'> {
    const { owner, events } = batch
    // After the fence has fallen, a failure leaves no trace in the back-offs or the last error.
    // Either way the result is falsy, which ends this owner's turn.
    const outcome = await this.sender.send(events, owner).catch(error => fence.holds && this.noteFailure(owner, error))
    if (!outcome) return 'stop'
    const { taken, rejected, early, isLegacy } = outcome
    if (early.length === events.length) return 'early'
    // Noted before the fence is checked, since the service has answered whatever happened here
    // meanwhile.
    this.acknowledged.add(owner, taken)
    this.rejected.add(owner, rejected)
    if (!fence.holds) return 'stop'

    const answered = new Set([...taken, ...rejected])
    await this.files.settle(name, batch, answered)
    if (taken.length > 0) this.lastSentAt = new Date(this.clock.now()).toISOString()
    this.lastError = rejected.length > 0 ? 'EVENTS_REJECTED' : undefined
    // Of four events with one taken, one rejected and none early, two lack an answer: the file is
    // incomplete and the owner's turn ends. Had those two been early, it would count as sent.
    const isComplete = events.every(({ event_id }) => answered.has(event_id) || early.includes(event_id))
    const pause = new Cooldown(this.clock, legacyBackOffMs)
    if (isComplete) this.backOffs.delete(owner)
    else if (isLegacy) this.backOffs.set(owner, { pause, failures: 0, isNetworkFailure: false })
    return isComplete ? 'sent' : 'stop'
  }

  private noteFailure(owner: string, failure: unknown): undefined {
    this.backOffs.set(owner, backOffAfter(failure, this.backOffs.get(owner)?.failures ?? 0, this.clock))
    this.lastError = uploadErrorOf(failure)
  }
}
