/*
 * Carries out sending, resuming, reconciling and cancelling of a single share. A first send
 * freezes the draft into an outbox record; from there each action loads its own copy of the
 * record, picks the way of delivery by the payload's schema version and lets that way work on the
 * copy and save it. A share without a record is still a queued job, so reconciling and cancelling
 * turn to the jobs instead. Cancelling reaches work under way through a set of flags that the work
 * asks by callback.
 */
import { allowsMode, isSettled, type ShareJobSummary, type ShareResult } from '../../../common/sharing/index.ts'
import { forwarding } from '../delivery/forwarding.ts'
import { publication } from '../delivery/publication.ts'
import type { RecordRun, WayOfDelivery } from '../delivery/record-run.ts'
import type { ShareCall } from '../share-call.ts'
import { asDraft, invalidDraft, requireSameDraft } from './draft-rules.ts'
import { type FreezingDependencies, freezeDraft } from './freeze-draft.ts'
import type { QueuedJobs } from './queued-jobs.ts'
import { resultOf, shareNotFound } from './share-record.ts'

/** What can be done with a share of the outbox. All but `flagCancelled` runs in the send queue. */
export class RecordActions {
  /**
   * By account and share id. Nothing takes an entry out, so a later run of the same share still
   * finds it flagged.
   */
  private readonly cancellations = new Set<string>()

  constructor(private readonly dependencies: FreezingDependencies & { jobs: QueuedJobs }) {}

  async send(given: unknown, call: ShareCall): Promise<ShareResult> {
    const { outbox, jobs } = this.dependencies
    const draft = asDraft(given)
    const { id, accountRevision, source, mode } = draft
    if (accountRevision !== String(call.revision) || !allowsMode(source.kind, mode)) throw invalidDraft()
    const known = await outbox.find(call, id)
    // A repeated send doesn't freeze again: it goes on with the content of the first one, provided
    // the draft is the same.
    if (known) {
      requireSameDraft(known.draft, draft)
    } else {
      // There is no record yet whose status could tell, so the flag alone can stop the freezing.
      const preparing = call.cancellable(() => this.isCancelled(id, call))
      await freezeDraft({ ...this.dependencies, draft, queued: await jobs.find(id, call), call, preparing })
    }
    return this.resume(id, call)
  }

  resume(id: unknown, call: ShareCall): Promise<ShareResult> {
    // A settled share isn't delivered again; its result is read from the record as it stands.
    return this.withRecord(id, call, async (way, run) => (isSettled(run.record) ? undefined : way.deliver(run)))
  }

  async reconcile(id: unknown, call: ShareCall): Promise<ShareResult> {
    const { outbox, jobs } = this.dependencies
    // Nothing has been sent of a share that has no record yet, so there is nobody to ask.
    const queued = (await outbox.find(call, id)) ? undefined : await jobs.find(id, call)
    if (queued) return resultOf(queued.job, call.revision)
    return this.withRecord(id, call, (way, run) => way.reconcile(run))
  }

  flagCancelled(id: unknown, call: ShareCall): void {
    this.cancellations.add(`${call.accountKey}:${id}`)
  }

  async cancel(id: unknown, call: ShareCall): Promise<{ job: ShareJobSummary }> {
    const { outbox, jobs } = this.dependencies
    if (!(await outbox.find(call, id))) return jobs.cancel(id, call)
    const { job } = await this.withRecord(id, call, (way, run) => way.cancel(run))
    return { job }
  }

  private isCancelled(id: string, call: ShareCall): boolean {
    return this.cancellations.has(`${call.accountKey}:${id}`)
  }

  private async withRecord(
    id: unknown,
    call: ShareCall,
    work: (way: WayOfDelivery, run: RecordRun) => Promise<void>,
  ): Promise<ShareResult> {
    const { outbox, clock } = this.dependencies
    const record = await outbox.find(call, id)
    if (!record) throw shareNotFound()
    const { payload } = record
    const way = payload.schema_version === 'vrd.direct-forward/v1' ? forwarding(payload) : publication(payload)
    try {
      // The way of delivery has to change this very `record` object: `save`, `isCancelled` and the
      // result below all read it, and would miss changes made to a copy.
      await work(way, {
        record,
        call,
        clock,
        // The flag is lost when the process ends, while the status comes from the store.
        isCancelled: () => record.status === 'cancelled' || this.isCancelled(record.id, call),
        save: () => outbox.save(call, record),
        readStaged: reference => outbox.readStaged(call, reference),
      })
    } finally {
      // A share counts as cancelled even if the service couldn't be told.
      if (isSettled(record)) await outbox.releaseFiles(call, record)
    }
    return resultOf(record, call.revision)
  }
}
