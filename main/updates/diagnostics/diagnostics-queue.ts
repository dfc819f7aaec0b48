import { join } from 'node:path'
import type { ErrorReportReceipt } from '../../../common/error-report.ts'
import { Fence } from '../../../common/fence.ts'
import type { DiagnosticsStatus, ObservationEvent } from '../../../common/observation.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { AccountServices } from '../../account/index.ts'
import { BatchSender } from './batch-sender.ts'
import { BatchUploader } from './batch-uploader.ts'
import { type EventContext, ObservationRecorder, type ReportingClient } from './observation-recorder.ts'
import { QueueFiles } from './queue-files.ts'
import { UploadBudget } from './upload-budget.ts'

interface DiagnosticsQueueDependencies extends Pick<AccountServices, 'account' | 'reportRequests'> {
  root: string
  sealer: Sealer
  clock: Clock
  client: ReportingClient
  /** Waits until the local data is open. */
  getInstallationId(): Promise<string>
}

const eventsPerFile = 50
const flushIntervalMs = 30_000
const shortDelayMs = 500
const catchUpMs = 1000

/** Takes observations from memory to the disk and on to the service. `README.md` shows their way. */
export class DiagnosticsQueue {
  private readonly recorder: ObservationRecorder
  private readonly files: QueueFiles
  private readonly uploader: BatchUploader
  private readonly lifetime = new AbortController()
  private readonly timers = new Timers()
  private readonly armed = new Set<string>()
  private readonly persisting = new SerialQueue()
  private flushing: Promise<void> | undefined
  private installationId: string | undefined

  constructor(private readonly dependencies: DiagnosticsQueueDependencies) {
    const { root, sealer, clock, client, account } = dependencies
    const budget = new UploadBudget(join(root, 'upload-budget.encrypted'), sealer, clock)
    const { signal } = this.lifetime
    const sender = new BatchSender({ ...dependencies, budget, signal, droppedCount: () => this.dropped })
    this.recorder = new ObservationRecorder({ client, clock, accountRevision: () => account.generation })
    this.files = new QueueFiles(dependencies)
    this.uploader = new BatchUploader(this.files, sender, clock)
    this.timers.every(flushIntervalMs, () => this.flush())
  }

  owner(): string {
    return this.dependencies.account.findAccountKey() ?? ''
  }

  record(event: ObservationEvent, owner = this.owner(), context: EventContext = {}, manual = false): void {
    if (this.isClosed) return
    this.recorder.record(event, owner, context, manual)
    const waiting = this.recorder.pending.length
    if (waiting > 0) this.soon('persist', shortDelayMs, () => this.persist())
    if (waiting >= eventsPerFile) void this.flush()
  }

  /** The current account's events with these ids are not recorded again. */
  seedSeen(eventIds: string[]): void {
    this.recorder.seen.add(this.owner(), eventIds)
  }

  /** Whether the event is still only in memory. */
  isPending(owner: string, eventId: string): boolean {
    return this.recorder.isPending(owner, eventId)
  }

  /** Sends what is due, and tells how far the event has come. */
  async deliver(owner: string, eventId: string): Promise<ErrorReportReceipt['status']> {
    // A round that is under way has listed its files already.
    await this.flushing
    await this.flush()
    if (this.uploader.acknowledged.has(owner, eventId)) return 'sent'
    return this.uploader.rejected.has(owner, eventId) ? 'rejected' : 'queued'
  }

  /** The network is back. */
  wake(): void {
    this.uploader.forgetNetworkFailures()
    this.soon('wake', shortDelayMs, () => this.flush())
  }

  /** Never fails: what went wrong is in the status. */
  persist(): Promise<void> {
    return this.persisting.run(() => this.writePending()).catch(this.uploader.noteStorageFailure)
  }

  /** Never fails either. */
  async flush(): Promise<void> {
    if (this.isClosed) return
    this.flushing ??= this.sendDue()
      .catch(this.uploader.noteStorageFailure)
      .finally(() => {
        this.flushing = undefined
      })
    return this.flushing
  }

  /** Counts the events of earlier runs only when asked, since opening all their files would hold up each start. */
  async status(): Promise<Omit<DiagnosticsStatus, 'reports'>> {
    // Before the first file was written, the local data may not be open, and reading any would wait for that.
    if (this.installationId) await this.files.countAll().catch(this.uploader.noteStorageFailure)
    const { lastSentAt, lastError } = this.uploader
    const queued = this.files.eventCount + this.recorder.pending.length
    return { enabled: true, queued, dropped: this.dropped, lastSentAt, lastError, installationId: this.installationId }
  }

  async exportCurrent() {
    const installation_id = await this.dependencies.getInstallationId()
    const events = this.recorder.recent(this.owner()).map(record => ({ ...record, installation_id }))
    return { schema_version: 2, installation_id, events }
  }

  async close(): Promise<void> {
    this.lifetime.abort()
    this.timers.close()
    await this.flushing
    await this.persist()
  }

  private get isClosed(): boolean {
    return this.lifetime.signal.aborted
  }

  private get dropped(): number {
    return this.recorder.dropped + this.files.dropped
  }

  private async writePending(): Promise<void> {
    const { recorder } = this
    const installation_id = await this.dependencies.getInstallationId()
    this.installationId = installation_id
    // What arrives meanwhile waits for the next turn, or a steady stream would make a file of every event.
    const due = new Set(recorder.pending)
    for (const { owner, manual } of due) {
      const entries = [...due].filter(entry => entry.owner === owner && entry.manual === manual).slice(0, eventsPerFile)
      const events = entries.map(({ record }) => ({ ...record, installation_id }))
      await this.files.add({ schema: 2, owner, manual, events })
      for (const entry of entries) due.delete(entry)
      recorder.pending = recorder.pending.filter(entry => !entries.includes(entry))
    }
    await this.files.prune()
  }

  private async sendDue(): Promise<void> {
    await this.persist()
    const fence = new Fence(() => [this.owner(), this.isClosed])
    if (this.isClosed) return
    if (await this.uploader.sendRound(this.owner(), fence)) this.soon('catch-up', catchUpMs, () => this.flush())
  }

  /** Unless a timer of this name is waiting already. */
  private soon(name: string, delayMs: number, action: () => unknown): void {
    if (this.armed.has(name)) return
    this.armed.add(name)
    this.timers.after(delayMs, () => {
      this.armed.delete(name)
      action()
    })
  }
}
