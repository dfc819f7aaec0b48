/*
 * Keeps the state of the sandbox page and makes its requests to the desktop. Requests pass through
 * `ask`, which turns an unsuccessful answer into a thrown `DesktopError`. What the user starts on
 * jobs, results, assets and submissions goes through `operate`, which admits one operation at a
 * time while the store is active and shows its failure. The catalogue and the job listing each
 * have their own `LatestRun`, and polling lists jobs outside `operate`, so it handles its own
 * failures. The chosen `projectId` decides which jobs are listed and where a form is submitted.
 */
import type { BridgeResult, DesktopApi } from '../../../common/bridge/index.ts'
import {
  type SandboxAnswers,
  type SandboxApp,
  type SandboxAsset,
  type SandboxAssetPage,
  type SandboxAssetScope,
  type SandboxJob,
  type SandboxJobDetail,
  unconfirmedSubmissionText,
} from '../../../common/components/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { PreviewFile } from '../../../common/files/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, isSessionFailure, LatestRun, raiseWindowEvent, Store } from '../../base/index.ts'
import { hasChanges, openForm, type SandboxForm, submissionOf, withAsset } from './sandbox-form.ts'

const pollIntervalMs = 10_000

export type SandboxView = 'apps' | 'jobs'

export type SandboxState = SandboxAnswers['catalog'] &
  SandboxAnswers['jobs'] & {
    /** The remote project. */
    projectId: string
    /** The service has said which jobs the project has. */
    listed: boolean
    view: SandboxView
    operating: boolean
    loadingCatalog: boolean
    error: string
    form: SandboxForm | null
    detail: (SandboxJobDetail & { job: SandboxJob }) | null
    preview: PreviewFile | null
    picker: (SandboxAssetPage & { fieldKey: string }) | null
    scope: SandboxAssetScope
  }

interface SandboxDependencies {
  desktop: DesktopApi
  localProjectId: string
  confirm: (question: string) => boolean
}

/**
 * Background polling sets neither flag, so it never counts as busy.
 */
export const isBusy = ({ operating, loadingCatalog }: SandboxState) => operating || loadingCatalog

export class SandboxStore extends Store<SandboxState> {
  /**
   * Kept apart from the job listings, so that choosing a project can abort a listing without
   * stopping a catalogue load.
   */
  private readonly catalogs = new LatestRun(this.signal)
  private readonly listings = new LatestRun(this.signal)
  private active = false
  /**
   * Set by the user's choice or by the first successful lookup of the linked project. From then on
   * a reload keeps `projectId`, even an empty one.
   */
  private hasChosenProject = false

  constructor(private readonly dependencies: SandboxDependencies) {
    super({
      projects: [],
      apps: [],
      jobs: [],
      uncertain: 0,
      projectId: '',
      listed: false,
      view: 'apps',
      operating: false,
      loadingCatalog: false,
      error: '',
      form: null,
      detail: null,
      preview: null,
      picker: null,
      scope: 'library',
    })
  }

  /** Operations are taken until the returned function is called. */
  activate(): Unsubscribe {
    this.active = true
    void this.loadCatalog()
    return () => {
      // An operation already under way still runs to its end, since the flag is read only when one
      // starts.
      this.active = false
    }
  }

  /**
   * Lists the jobs now and every ten seconds. Unlike the user's own refresh, this disables no button. Its failure takes
   * away nothing that the user may be reading, and is shown only until the next listing succeeds.
   */
  pollJobs(): Unsubscribe {
    // The text that this polling last showed. Comparing it with the current error lets a
    // successful poll clear its own message and leave a different one from an operation standing.
    let shownFailure = ''
    const showListed = () => {
      if (this.state.error === shownFailure) this.dismissError()
    }
    const showFailed = ({ message }: Error) => {
      shownFailure = message
      this.set({ error: message })
    }
    const poll = () => {
      // A tick that falls within an operation is skipped, not postponed: the operation may be
      // listing the jobs itself, and the next tick follows ten seconds later.
      if (!this.state.operating) void this.loadJobs().then(showListed, showFailed)
    }
    poll()
    return this.timers.every(pollIntervalMs, poll)
  }

  async loadCatalog(): Promise<void> {
    const { desktop } = this.dependencies
    const read = async (signal: AbortSignal) => {
      const catalog = await ask(() => desktop.sandboxQuery({ kind: 'catalog' }), '沙盒目录暂不可用。')
      // The catalogue is stored inside the read, not in the handler that takes the result, so a
      // load aborted during the request has to be stopped here before it writes.
      signal.throwIfAborted()
      // At once: where the link can't be read, the user chooses the project.
      this.set(catalog)
      return this.hasChosenProject ? this.state.projectId : this.readLinkedProject(catalog)
    }
    this.set({ loadingCatalog: true })
    await this.catalogs
      .run(read, projectId => {
        this.hasChosenProject = true
        this.set({ projectId, loadingCatalog: false })
      })
      .catch((failure: Error) => this.set({ error: failure.message, loadingCatalog: false }))
  }

  reload(): Promise<void> {
    // A successful load doesn't touch `error`, so the old message has to be cleared first.
    this.dismissError()
    return this.loadCatalog()
  }

  dismissError(): void {
    this.set({ error: '' })
  }

  showView(view: SandboxView): void {
    this.set({ view })
    if (view === 'apps') this.closeDetail()
  }

  chooseProject(projectId: string): void {
    // If the user keeps the form, the project stays too, because the form would otherwise be
    // submitted to another project.
    if (!this.closeForm()) return
    this.hasChosenProject = true
    // A listing still under way was asked for the former project and would fill the new one with
    // its jobs.
    this.listings.abort()
    this.set({ projectId, jobs: [], listed: false, uncertain: 0, detail: null, preview: null, error: '' })
  }

  openApp(app: SandboxApp): void {
    if (this.closeForm()) this.set({ form: openForm(app) })
  }

  /** Returns false if the user would rather keep what they entered. */
  closeForm(): boolean {
    if (hasChanges(this.state.form) && !this.dependencies.confirm('沙盒应用有未提交的参数，放弃这些内容？'))
      return false
    this.discardForm()
    return true
  }

  discardForm(): void {
    // The picker goes with the form, as its `fieldKey` names one of the form's fields.
    this.set({ form: null, picker: null })
  }

  setValue(key: string, text: string): void {
    this.changeForm(form => ({ ...form, values: { ...form.values, [key]: text } }))
  }

  setAsset(key: string, asset: SandboxAsset | null): void {
    this.changeForm(form => withAsset(form, key, asset))
    this.closePicker()
  }

  setConfirming(confirming: boolean): void {
    this.changeForm(form => ({ ...form, confirming }))
  }

  /** The form is gone before the answer comes, so that nobody sends it twice. Only a clear refusal brings it back. */
  submit(): Promise<void> {
    // Taken before the operation starts, because `discardForm` empties the state that the request
    // is built from.
    const { form, projectId } = this.state
    return this.operate(async desktop => {
      if (!form) return
      this.discardForm()
      await ask(() => desktop.sandboxSubmit(submissionOf(form, projectId))).catch(failure => {
        // The entered values return, but the user has to confirm them again.
        if (isRefusal(failure)) this.set({ form: { ...form, confirming: false } })
        // Thrown on so that `operate` shows the message and the switch to the jobs is skipped.
        throw failure
      })
      this.set({ view: 'jobs' })
      await this.loadJobs()
    })
  }

  refreshJobs(): Promise<void> {
    // Unlike a failed poll, a failure here also empties the job list, through `showFailure`.
    return this.operate(() => this.loadJobs())
  }

  cancel({ projectId, id: jobId }: SandboxJob): Promise<void> {
    return this.operate(async desktop => {
      await ask(() => desktop.sandboxCancel({ projectId, jobId }))
      await this.loadJobs()
    })
  }

  openDetail(job: SandboxJob): Promise<void> {
    return this.operate(async desktop => {
      // Closed before the request, so that the former result and its preview don't stand under the
      // new one while it loads, or after it fails.
      this.closeDetail()
      const detail = await ask(() => desktop.sandboxQuery({ kind: 'detail', projectId: job.projectId, jobId: job.id }))
      this.set({ detail: { ...detail, job } })
    })
  }

  closeDetail(): void {
    this.set({ detail: null, preview: null })
  }

  openPreview({ projectId, id: jobId }: SandboxJob, artifactId: string): Promise<void> {
    return this.operate(async desktop => {
      const preview = await ask(() => desktop.sandboxPreview({ projectId, jobId, artifactId }))
      // Closing a result isn't an operation and can happen during the request; a preview without
      // its result is dropped.
      if (this.state.detail) this.set({ preview })
    })
  }

  /**
   * Without a `scope`, the one last shown is used. A new scope is remembered only when its page
   * arrives while the form is still open.
   */
  showAssets(fieldKey: string, page = 1, scope = this.state.scope): Promise<void> {
    return this.operate(async desktop => {
      const assets = await ask(() => desktop.sandboxQuery({ kind: 'assets', scope, page }))
      if (this.state.form) this.set({ picker: { ...assets, fieldKey }, scope })
    })
  }

  closePicker(): void {
    this.set({ picker: null })
  }

  private changeForm(change: (form: SandboxForm) => SandboxForm): void {
    if (this.state.form) this.set({ form: change(this.state.form) })
  }

  private async readLinkedProject({ projects }: SandboxAnswers['catalog']): Promise<string> {
    const { desktop, localProjectId } = this.dependencies
    const { projectId } = await ask(
      () => desktop.sandboxQuery({ kind: 'agentConfig', localProjectId }),
      '沙盒目录暂不可用。',
    )
    // A link to a project that the catalogue lacks counts as none: with only `vl` listed, a link
    // to `x` gives an empty id.
    return projects.some(({ id }) => id === projectId) ? projectId : ''
  }

  private async loadJobs(): Promise<void> {
    const { projectId } = this.state
    await this.listings.run(
      () => ask(() => this.dependencies.desktop.sandboxQuery({ kind: 'jobs', projectId })),
      listing => this.set({ ...listing, listed: true }),
    )
  }

  /** One at a time. The project can't be changed meanwhile, so no answer comes for another. */
  private async operate(operation: (desktop: DesktopApi) => Promise<void>): Promise<void> {
    // A refused call isn't queued. It resolves at once without doing anything.
    if (this.state.operating || !this.active) return
    this.set({ operating: true, error: '' })
    // The failure is caught here, so `operating` is cleared in either case and callers needn't
    // handle a rejection.
    await operation(this.dependencies.desktop).catch(failure => this.showFailure(failure))
    this.set({ operating: false })
  }

  /**
   * Takes away the jobs and any open result, but leaves the form, so that a failed asset query
   * costs the user none of their entries.
   */
  private showFailure({ message }: Error): void {
    this.set({ error: message, jobs: [], listed: false, detail: null, preview: null, picker: null })
  }
}

/**
 * Unwraps a bridge answer or throws. The error keeps the answer's code, by which `isRefusal` tells
 * a refusal from an uncertain outcome.
 */
async function ask<Value>(
  request: () => Promise<BridgeResult<Value>>,
  unansweredText = '操作未完成，请重试。',
): Promise<Value> {
  const result = await askDesktop(request, unansweredText)
  if (result.ok) return result.value
  // Announced to the window as well as thrown: the operation still fails with its own message.
  if (isSessionFailure(result.code)) raiseWindowEvent('vrd:account-changed')
  throw new DesktopError(result.code, result.message || unansweredText)
}

/** Whether it is certain that no job has come of the submission. */
function isRefusal({ code, message }: DesktopError): boolean {
  // In these two cases a job may exist after all, so the form stays closed lest the same job be
  // submitted twice.
  return code !== 'BRIDGE_UNANSWERED' && message !== unconfirmedSubmissionText
}
