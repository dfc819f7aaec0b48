/*
 * Talks to the sandbox service about projects, applications, jobs and results, and records in a
 * ledger which jobs this desktop submitted. Operations run one at a time through `withLedger`,
 * which requires a session and opens the ledger of the current account. A submission is written
 * down with its marker before it is sent, and the job id is added from the answer or from a later
 * listing. Cancels are also written down first and sent with listings. A stop calls off reads and
 * queued work, but lets a submission under way finish.
 */
import * as v from 'valibot'
import {
  isTerminalJobState,
  type SandboxAnswers,
  type SandboxApp,
  type SandboxJob,
  sandboxAssetPageSize,
  sandboxAssetScopes,
  unconfirmedSubmissionText,
} from '../../../common/components/index.ts'
import { DesktopError, hasCode, standardError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { PreviewFile } from '../../../common/files/index.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { unlessAborted } from '../../../lib/waiting/unless-aborted.ts'
import type { AccountServices } from '../../account/index.ts'
import { buildStrictPreviewFile, previewLimitBytes } from '../../files/index.ts'
import { checkForm } from './check-form.ts'
import { afterListing, Ledger, markedName, newMarker, type SandboxLedgerRecord } from './ledger.ts'
import { appOf, appsOf, artifactsOf, assetsOf, inputsOf, jobOf, jobsOf, projectsOf } from './service-records.ts'
import { artifactId, contractFailure, ledgerMarker, parse, record, sandboxId } from './values.ts'

const mostUnfinishedJobs = 100

const jobAddress = { projectId: sandboxId, jobId: sandboxId }
/**
 * Ids, scope and page are checked here before they become part of a request path.
 */
const query = v.variant('kind', [
  v.object({ kind: v.literal('catalog') }),
  v.object({ kind: v.literal('jobs'), projectId: sandboxId }),
  v.object({ kind: v.literal('detail'), ...jobAddress }),
  v.object({
    kind: v.literal('assets'),
    scope: v.picklist(sandboxAssetScopes),
    page: v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(9999)),
  }),
])

export type QueryKind = v.InferOutput<typeof query>['kind']

export interface JobClientDependencies extends Pick<AccountServices, 'account' | 'sandboxRequests'> {
  folder: string
  sealer: Sealer
}

/** The maker's sandbox of billed jobs. No submission is ever sent twice: see README.md. */
export class SandboxJobClient {
  private readonly queue = new SerialQueue()
  /**
   * Opened at the first operation and kept until the account key changes.
   */
  private ledger?: Ledger
  private stopping = new AbortController()

  constructor(private readonly dependencies: JobClientDependencies) {}

  /**
   * The signature gives callers the answer type for their kind. The implementation takes unknown,
   * since the request is checked only when it runs.
   */
  query<Kind extends QueryKind>(request: { kind: Kind; [field: string]: unknown }): Promise<SandboxAnswers[Kind]>
  query(request: unknown): Promise<unknown> {
    return this.withLedger(async ledger => {
      const asked = parse(query, request)
      if (asked.kind === 'jobs') return this.listJobs(ledger, asked.projectId)
      if (asked.kind === 'detail') return this.readDetail(asked.projectId, asked.jobId)
      if (asked.kind === 'catalog') {
        return { projects: projectsOf(await this.get('/projects')), apps: appsOf(await this.get('/sandbox/apps')) }
      }
      const { scope, page } = asked
      const path = `/assets?scope=${scope}&page=${page}&page_size=${sandboxAssetPageSize}&status=active&flat=1`
      return { ...assetsOf(await this.get(path), scope), page }
    })
  }

  /**
   * A caller that saves its own marker beforehand can look for the job with it later. Others get a
   * new one.
   */
  submit(submission: unknown, marker = newMarker()): Promise<SandboxJob> {
    return this.withLedger(async ledger => {
      const { projectId, appId } = parse(v.object({ projectId: sandboxId, appId: sandboxId }), submission)
      // Comes before any request, so an unconfirmed submission blocks the next one even when the
      // service can't be reached.
      requireRoom(ledger.records)
      if (!projectsOf(await this.get('/projects')).some(({ id }) => id === projectId)) throw contractFailure()
      // The version the caller saw has to be the current one, so that the form checked next is the
      // form that was filled in.
      const app = await this.readApp(appId, fieldsOf(submission).version)
      const { jobName, inputs, params } = checkForm(app, parse(record, submission))
      parse(ledgerMarker, marker)
      // A marker that is already recorded belongs to an earlier submission, whether or not that
      // one was answered.
      if (ledger.records.some(known => known.marker === marker)) throw uncertain('该请求已记录，请先核对任务列表。')

      // Has to be on record before the request goes out. Otherwise a lost answer would leave a
      // billed job that nothing here knows of.
      await ledger.write([...ledger.records, { marker, projectId, appId, cancel: false }])
      return this.postOnce(ledger, marker, {
        project_id: projectId,
        app_id: appId,
        manifest_version: app.version,
        job_name: markedName(jobName, marker),
        inputs,
        params,
        input_refs: [],
      })
    })
  }

  cancel(request: unknown): Promise<void> {
    return this.withLedger(async ledger => {
      const { projectId, jobId } = parse(v.object(jobAddress), request)
      // Without a job id there is nothing to match, so an unconfirmed submission can't be
      // cancelled yet.
      const owned = ledger.records.find(known => known.jobId === jobId && known.projectId === projectId)
      if (!owned) throw new DesktopError('SANDBOX_NOT_OWNED', '只能停止本桌面提交并关联的任务。')
      // Written down before it is sent, so the wish survives a failure or a restart.
      await ledger.update(known => (known === owned ? { ...known, cancel: true, cancelExplicit: true } : known))
      // The listing is what sends the cancel.
      await this.listJobs(ledger, projectId)
    })
  }

  preview(request: unknown): Promise<PreviewFile> {
    return this.withLedger(async () => {
      const { projectId, jobId, artifactId: id } = parse(v.object({ ...jobAddress, artifactId }), request)
      // The artifact paths name only the job, so its project is checked through the listing.
      if (!(await this.isListed(projectId, jobId))) throw contractFailure()
      const artifact = (await this.readArtifacts(jobId)).find(candidate => candidate.id === id)
      // Judged by the listed size, before any content is fetched.
      if (!artifact?.ready || artifact.size > previewLimitBytes) {
        throw new DesktopError('PREVIEW_LIMIT', '结果尚未就绪或超过 20 MiB。')
      }
      const path = `/sandbox/jobs/${jobId}/artifacts/${encodeURIComponent(id)}/content`
      return buildStrictPreviewFile(
        artifact.name,
        await this.unlessStopped(this.dependencies.sandboxRequests.sandboxRawRequest(path)),
        `sandbox-${id}`,
      )
    })
  }

  /** Brings the cancels that were asked for earlier to the service. */
  reconcileOwned(): Promise<void> {
    return this.withLedger(async ledger => {
      // The set gives one listing per project, however many cancels wait in it: three cancels in
      // two projects make two listings.
      for (const projectId of new Set(ledger.records.filter(({ cancel }) => cancel).map(known => known.projectId))) {
        // Its cancels stay in the ledger for the next listing.
        await this.listJobs(ledger, projectId).catch(() => {})
      }
    })
  }

  /**
   * Waits for the answer to a submission, since that is written down. Reads and all that is queued are called off: a
   * service that is silent would hold up the quit for 20 seconds each. Jobs keep running.
   */
  async stopTracking(): Promise<void> {
    // Ends the waiting of a running read at once. Queued operations see the signal when their turn
    // comes.
    this.stopping.abort(standardError('SESSION_CHANGED'))
    await this.queue.idle()
    // Replaced only when the queue is idle. Any earlier, queued operations would find a fresh
    // signal and run after all.
    this.stopping = new AbortController()
  }

  /**
   * Gives an operation the ledger of the account that is signed in when its turn comes, not when
   * it was asked for.
   */
  private withLedger<Result>(operation: (ledger: Ledger) => Promise<Result>): Promise<Result> {
    const { account, folder, sealer } = this.dependencies
    return this.queue.run(async () => {
      this.stopping.signal.throwIfAborted()
      await this.unlessStopped(account.requireSession())
      const accountKey = account.accountKey()
      // If opening fails, the field stays as it was and the next operation tries again, so nothing
      // runs without its ledger.
      if (this.ledger?.place.accountKey !== accountKey) {
        const fence = new Fence(() => [account.findAccountKey()])
        this.ledger = await Ledger.open({ folder, accountKey, sealer, fence })
      }
      return operation(this.ledger)
    })
  }

  private async postOnce(ledger: Ledger, marker: string, order: object): Promise<SandboxJob> {
    try {
      // Awaited without the stop signal, as the answer holds the job id.
      const job = jobOf(fieldsOf(await this.post('/sandbox/jobs', order)).job)
      await ledger.update(known => (known.marker === marker ? { ...known, jobId: job.id } : known))
      return ledger.withOwnership(job)
    } catch (error) {
      // Only a rejection shows that no job was made. After any other error, even one in reading
      // the answer or writing the ledger, the record stays and blocks new submissions until a
      // listing confirms it.
      if (!hasCode(error, 'SANDBOX_REJECTED')) throw uncertain(unconfirmedSubmissionText)
      // A rejected submission leaves no trace, so the next one isn't blocked.
      await ledger.write(ledger.records.filter(known => known.marker !== marker))
      throw error
    }
  }

  private async listJobs(ledger: Ledger, projectId: string): Promise<SandboxAnswers['jobs']> {
    const jobs = await this.readJobs(projectId)
    // Comes before the cancels: a record may get its job id only here, and without it no cancel
    // can be sent.
    await ledger.update(known => (known.projectId === projectId ? afterListing(known, jobs) : known))
    const records = ledger.records.filter(known => known.projectId === projectId)
    for (const { jobId, cancel } of records) {
      // It is asked for again at every listing, until the job has ended.
      if (jobId && cancel) await this.unlessStopped(this.post(`/sandbox/jobs/${jobId}/cancel`, {})).catch(() => {})
    }
    // The jobs were read before the cancels went out, so a job cancelled just now can still show
    // its earlier state. Records without a job id are counted as uncertain.
    return { jobs: jobs.map(job => ledger.withOwnership(job)), uncertain: records.filter(({ jobId }) => !jobId).length }
  }

  private async readApp(appId: string, version: unknown): Promise<SandboxApp> {
    const app = appOf(fieldsOf(await this.get(`/sandbox/apps/${appId}`)).app)
    // An inactive or unsupported application is refused in the same way as a changed version.
    if (app.active && app.supported && app.version === version) return app
    throw new DesktopError('SANDBOX_UNSUPPORTED', '该应用表单已变化或暂不支持桌面提交，请刷新。')
  }

  private async readDetail(projectId: string, jobId: string): Promise<SandboxAnswers['detail']> {
    // The requests below name only the job, so this is where it is tied to the project.
    if (!(await this.isListed(projectId, jobId))) throw new DesktopError('SANDBOX_REJECTED', '任务不属于当前项目。')
    return { ...inputsOf(await this.get(`/sandbox/jobs/${jobId}/inputs`)), artifacts: await this.readArtifacts(jobId) }
  }

  private async isListed(projectId: string, jobId: string): Promise<boolean> {
    return (await this.readJobs(projectId)).some(({ id }) => id === jobId)
  }

  private async readJobs(projectId: string) {
    return jobsOf(await this.get(`/sandbox/jobs?project_id=${projectId}`))
  }

  private async readArtifacts(jobId: string) {
    return artifactsOf(await this.get(`/sandbox/jobs/${jobId}/artifacts`))
  }

  private unlessStopped<Result>(work: Promise<Result>): Promise<Result> {
    // Ends the wait when a stop comes, whatever the work itself goes on to do.
    return unlessAborted(work, this.stopping.signal)
  }

  private get(path: string): Promise<unknown> {
    return this.unlessStopped(this.dependencies.sandboxRequests.sandboxRequest(path))
  }

  private post(path: string, body: object): Promise<unknown> {
    // Not tied to the stop signal, unlike `get`: a submission has to wait for its answer. The
    // cancel in `listJobs` adds the signal itself.
    return this.dependencies.sandboxRequests.sandboxRequest(path, 'POST', body)
  }
}

function requireRoom(records: readonly SandboxLedgerRecord[]): void {
  // A single record without a job id is enough to refuse.
  if (records.some(({ jobId }) => !jobId)) throw uncertain('上一次提交尚未确认，请刷新对应项目核对任务，避免重复计费。')
  // Counts by the last status in the ledger, so jobs that have ended since take up room until a
  // listing. With 99 unfinished jobs one more is accepted, with 100 none.
  if (records.filter(({ status }) => !isTerminalJobState(status)).length >= mostUnfinishedJobs) {
    throw new DesktopError('SANDBOX_LIMIT', '本机关联任务过多，请先刷新已完成的任务。')
  }
}

function uncertain(message: string): DesktopError {
  return new DesktopError('SANDBOX_UNCERTAIN', message)
}
