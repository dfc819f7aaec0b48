/*
 * Keeps confirmed shares in a stored list and runs each one in the background, answering before
 * the run is over. A share that is confirmed or resumed is looked up, stored as pending and handed
 * to `run`; the end of the run removes the job or marks it paused with the failure. An outbox
 * record with the same id takes precedence, so jobs whose record is settled are dropped before
 * each change. Changes go through one serial queue, and a run is never awaited inside it, since
 * its end needs that queue too.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import {
  isSettled,
  isShareId,
  type ShareDraft,
  type ShareJobSummary,
  type ShareRequest,
  shareExpiresAt,
} from '../../../common/sharing/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf, isIntegerBetween } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { type ShareCall, sentenceOf } from '../share-call.ts'
import type { AgentSources } from '../sources/agent/agent-sources.ts'
import { hasAgedOut, type ShareDrafts, StoredList } from '../stored-list.ts'
import { asDraft, invalidDraft, requireSameDraft } from './draft-rules.ts'
import { listJobs } from './list-jobs.ts'
import type { Outbox } from './outbox.ts'
import type { AgentPayload } from './payloads.ts'
import { cancelOpenTargets, type ShareOutboxRecord, shareNotFound, summaryOf } from './share-record.ts'

/** A share that the user has confirmed, until a run of it has come to an end. */
export interface ShareQueuedJob {
  draft: ShareDraft
  /** Frozen when it was confirmed, since the conversation goes on. */
  frozenAgent?: AgentPayload
  /**
   * Stored as pending, paused or cancelled. `running` appears only in answers, because `live`
   * alone knows whether a run is under way.
   */
  job: ShareJobSummary
}

interface QueuedJobsDependencies {
  drafts: ShareDrafts
  clock: Clock
  outbox: Outbox
  agentSources: AgentSources
  /** Takes its place in the send queue like a request of the window. */
  run(request: ShareRequest): Promise<unknown>
}

type JobAnswer = { job: ShareJobSummary }

const maxOpenJobs = 50

/** Stores a confirmed share at once and sends it in the background, so that the dialog needn't wait. */
export class QueuedJobs {
  /**
   * Each change reads the whole list and writes it back, so two at once would lose one of them.
   */
  private readonly queue = new SerialQueue()
  private readonly store: StoredList<ShareQueuedJob>
  /**
   * The runs under way, by sign-in and share id. It is in memory only, so a job left pending by an
   * earlier process has no entry and `resume` starts it again.
   */
  private readonly live = new Map<string, Promise<void>>()

  constructor(private readonly dependencies: QueuedJobsDependencies) {
    // Entries without a draft or a job are left out, and anything but a list reads as empty, where
    // the outbox's own parser throws.
    this.store = new StoredList(dependencies.drafts, 'share-pending-outbox', stored =>
      Array.isArray(stored) ? stored.filter(entry => fieldsOf(entry).draft && fieldsOf(entry).job) : [],
    )
  }

  enqueue(given: unknown, call: ShareCall): Promise<JobAnswer> {
    return this.queue.run(async () => {
      const draft = asDraft(given)
      const { others, queued, record } = await this.lookUp(draft.id, call)
      // The same draft may be sent twice and goes on with what is stored; another draft under a
      // used id is refused.
      if (record) requireSameDraft(record.draft, draft)
      if (queued) requireSameDraft(queued.draft, draft, '此分享已提交。')
      return this.start(queued ?? this.newJob(draft, record, others, call), record, call)
    })
  }

  resume(id: unknown, call: ShareCall): Promise<JobAnswer> {
    return this.queue.run(async () => {
      const { others, queued, record } = await this.lookUp(id, call)
      const stored = queued?.draft ?? record?.draft
      if (!isShareId(id) || !stored) throw invalidDraft()
      // `newJob` and the later send both compare the draft's revision with the call's, so an older
      // draft has to take the current one.
      const draft = { ...stored, accountRevision: String(call.revision) }
      return this.start(queued ? { ...queued, draft } : this.newJob(draft, record, others, call), record, call)
    })
  }

  /** For a job that has no record yet. Its frozen content goes: cancelled jobs would else fill the store. */
  cancel(id: unknown, call: ShareCall): Promise<JobAnswer> {
    return this.queue.run(async () => {
      const queued = await this.find(id, call)
      if (!queued) throw shareNotFound()
      const job: ShareJobSummary = { ...summaryOf(queued.job), status: 'cancelled' }
      cancelOpenTargets(job)
      await this.put({ draft: queued.draft, job }, call)
      return { job: summaryOf(job) }
    })
  }

  async find(id: unknown, call: ShareCall): Promise<ShareQueuedJob | undefined> {
    return (await this.store.read(call)).find(({ job }) => job.id === id)
  }

  async list(call: ShareCall): Promise<{ jobs: ShareJobSummary[] }> {
    // A job leaves its list only after its record was stored, so in this order neither is missed.
    const queued = (await this.store.read(call)).map(({ job }) => job)
    const records = await this.dependencies.outbox.read(call)
    return { jobs: listJobs(records, queued, id => this.live.has(liveKey(id, call))) }
  }

  async idle(): Promise<void> {
    // In this order, since a task in the queue may still start a run.
    await this.queue.idle()
    await Promise.all(this.live.values())
  }

  private async lookUp(id: unknown, call: ShareCall) {
    const { kept, records } = await this.readKept(call)
    return {
      others: kept.filter(({ job }) => job.id !== id),
      queued: kept.find(({ job }) => job.id === id),
      record: records.find(record => record.id === id),
    }
  }

  /** Without the jobs whose record was cancelled or completed behind their back, and those cancelled long ago. */
  private async readKept(call: ShareCall) {
    const { outbox, clock } = this.dependencies
    const jobs = await this.store.read(call)
    const records = await outbox.read(call)
    const settledIds = records.filter(isSettled).map(({ id }) => id)
    // This only filters what was read; the dropped jobs leave the store with the next write.
    return { records, kept: jobs.filter(({ job }) => !settledIds.includes(job.id) && !hasAgedOut(job, clock.now())) }
  }

  private newJob(
    draft: ShareDraft,
    record: ShareOutboxRecord | undefined,
    others: ShareQueuedJob[],
    call: ShareCall,
  ): ShareQueuedJob {
    const { agentSources, clock } = this.dependencies
    if (draft.accountRevision !== String(call.revision) || !isIntegerBetween(draft.recipients.length, 1, 100)) {
      throw invalidDraft()
    }
    // A job that is already stored doesn't come here, as it needs no new place. With 49 others
    // open this one becomes the fiftieth; with 50 it is refused.
    if (others.filter(({ job }) => job.status !== 'cancelled').length >= maxOpenJobs) {
      throw new DesktopError('SHARE_OUTBOX_FULL', '请先处理已有的待发送分享。')
    }
    // The record holds the frozen content already, so nothing is frozen again.
    if (record) return { draft: structuredClone(draft), job: summaryOf(record) }
    const frozenAgent = draft.source.kind === 'agent_transcript' ? agentSources.freeze(draft, call) : undefined
    return { draft: structuredClone(draft), frozenAgent, job: pendingJobOf(draft, clock.now()) }
  }

  private async start(
    queued: ShareQueuedJob,
    record: ShareOutboxRecord | undefined,
    call: ShareCall,
  ): Promise<JobAnswer> {
    const { draft, job } = queued
    if (isSettled(job)) return { job: summaryOf(job) }
    // Stored before the run begins, so that the share outlasts a crash in between.
    await this.put({ ...queued, job: { ...job, status: 'pending' } }, call)
    const key = liveKey(job.id, call)
    if (!this.live.has(key)) {
      const { revision } = call
      const request: ShareRequest = record
        ? { kind: 'resume', id: job.id, revision }
        : { kind: 'send', draft, revision }
      // Not awaited: `finish` waits for the queue that this very call occupies, so each would wait
      // for the other. It also means that `live` has its entry before `finish` can remove it.
      const run = this.dependencies.run(request).then(
        () => this.finish(job.id, call),
        failure => this.finish(job.id, call, sentenceOf(failure, '发送未完成，请重试；已发送的内容不会重复投递。')),
      )
      this.live.set(key, run)
    }
    return { job: { ...summaryOf(job), status: 'running' } }
  }

  /** After a run that came to its end, the record alone carries the share. */
  private finish(id: string, call: ShareCall, error?: string): Promise<void> {
    return this.queue.run(async () => {
      try {
        // Read anew, because the job may have been cancelled during the run, and a settled job
        // must not turn into a failed one.
        const { others, queued } = await this.lookUp(id, call)
        if (error === undefined) await this.store.write(call, others)
        else if (queued && !isSettled(queued.job)) await this.put({ ...queued, job: failed(queued.job, error) }, call)
      } catch {
        // The job stays pending in the store, which is listed as paused.
      } finally {
        // Even when the store fails, or the share could not be run again.
        this.live.delete(liveKey(id, call))
      }
    })
  }

  private async put(changed: ShareQueuedJob, call: ShareCall): Promise<void> {
    const { kept } = await this.readKept(call)
    const index = kept.findIndex(({ job }) => job.id === changed.job.id)
    // A changed job keeps its place. A new one has index -1 and must be appended, as `with(-1, …)`
    // would replace the last job.
    await this.store.write(call, index < 0 ? [...kept, changed] : kept.with(index, changed))
  }
}

const liveKey = (id: string, call: ShareCall) => `${call.signIn}:${id}`

function pendingJobOf({ id, title, duration, recipients }: ShareDraft, now: number): ShareJobSummary {
  return {
    id,
    title,
    createdAt: new Date(now).toISOString(),
    expiresAt: shareExpiresAt(duration, now),
    status: 'pending',
    targets: recipients.map(({ id, kind }) => ({ id, kind, status: 'pending', messageIds: [] })),
  }
}

function failed(job: ShareJobSummary, error: string): ShareJobSummary {
  return { ...job, status: 'paused', targets: job.targets.map(target => ({ ...target, status: 'failed', error })) }
}
