/*
 * Carries out one user request about a hand-over, from showing the tab to pausing, resuming or
 * cancelling. `carryOut` picks the step by kind, and the steps compare the request with the live
 * browser state through `checkTarget`, again after waits that could have let it change. A mismatch
 * is thrown as an error code, so an outdated click changes nothing. Resuming is the longest path:
 * it goes through `recover`, which is given callbacks to check, wait for readiness, observe the
 * tab and notify the session.
 */
import { poll } from '../../../../lib/waiting/poll.ts'
import type { SessionManager } from '../../../sessions/index.ts'
import type { ResearchBrowser } from '../../research-browser.ts'
import type { ControlSteps } from '../../task-control/browser-task-controller.ts'
import type { ControlRequest } from '../../task-control/control-request.ts'
import { recordBrowserRecovery } from '../../task-control/record-browser-recovery.ts'
import { staleControl } from '../control/lease.ts'
import { recover } from '../control/recover.ts'
import type { TaskControl } from '../control/task-control.ts'
import { executionOn } from './status-entries.ts'

/**
 * With a limit of 115 seconds this allows roughly 575 checks, fewer when the checks themselves
 * take time.
 */
const readyPollMs = 200
/** Inside the control's own limit for that stage. */
const readyLimitMs = 115_000

export interface HandOverRequestDependencies {
  researchBrowser: ResearchBrowser
  sessionManager: Pick<
    SessionManager,
    | 'checkBrowserTask'
    | 'browserTaskMetadata'
    | 'browserBlockers'
    | 'browserResumeReady'
    | 'cancelBrowserTask'
    | 'continueBrowser'
    | 'endBrowserQuestion'
  >
  /** Looks at the tab afresh for the agent, and returns the step that completes this. No resume succeeds without it. */
  observeResume?(accountKey: string, taskId: string, check: () => Promise<void>): Promise<() => Promise<unknown>>
}

/** One request of the user about a hand-over. It acts only on the very state that they had in front of them. */
export class HandOverRequest {
  private readonly taskId: string
  private readonly executionTaskId: string
  private readonly operationId: string
  private readonly tabId: string

  constructor(
    private readonly request: ControlRequest,
    private readonly steps: ControlSteps,
    private readonly dependencies: HandOverRequestDependencies,
  ) {
    // Absent fields become empty strings, the same value that status entries use for a closed tab
    // or a missing operation, so the two compare equal.
    this.taskId = request.taskId ?? ''
    this.executionTaskId = request.executionTaskId ?? ''
    this.operationId = request.operationId ?? ''
    this.tabId = request.tabId ?? ''
  }

  async carryOut(): Promise<void> {
    const { kind } = this.request
    // The four kinds up to `open` do their own checks and skip the phase test below, so an idle
    // lease does not by itself refuse them.
    if (kind === 'notice') return this.notice()
    if (kind === 'selectTab') return this.selectTab()
    if (kind === 'recoveryShown') return this.checkTarget('lease').then(() => this.record('shown'))
    if (kind === 'open') return this.open()
    const { phase, tabId } = this.control.lease
    if (phase === 'idle' || (tabId ?? '') !== this.tabId) throw staleControl()
    if (kind === 'cancel') return this.cancel()
    if (kind === 'endQuestion') return this.endQuestion()
    // Cancelling and ending a question remain possible during sleep; pausing and resuming do not.
    if (this.steps.isSleeping()) throw staleControl()
    // Whatever is left besides `resume` goes to `pause`, which tells a pause from a called-off
    // resume.
    return kind === 'resume' ? this.resume() : this.pause()
  }

  private get control(): TaskControl {
    const control = this.dependencies.researchBrowser.handOver?.control.find(this.taskId)
    if (!control) throw staleControl()
    return control
  }

  private async notice(): Promise<void> {
    const { dismissed } = this.request
    // Dismissing needs the exact hand-over. With `dismissed: false` the same browser is enough,
    // and a notice of another operation is then passed over without an error.
    const { lease } = await this.checkTarget(dismissed ? 'lease' : 'read')
    if (dismissed === undefined) throw new Error('INVALID_INPUT')
    if (lease?.operationId === this.operationId) this.control.notice(this.operationId, dismissed)
  }

  private async selectTab(): Promise<void> {
    const { selectedTabId } = this.request
    await this.checkTarget('lease')
    // Only a request whose own tab is gone may choose a replacement.
    if (this.tabId || selectedTabId === undefined) throw new Error('INVALID_INPUT')
    const tab = this.dependencies.researchBrowser.validateAgentTab(this.taskId, selectedTabId)
    if (tab.kind === 'start') throw new Error('START_PAGE')
    // A tab without an execution counts as free. One held by `child` is refused to a request for
    // `task`.
    if ((tab.executionTaskId ?? this.executionTaskId) !== this.executionTaskId)
      throw new Error('AGENT_BROWSER_TAB_BUSY')
    this.control.selectRecoveryTab(this.operationId, selectedTabId)
  }

  private async open(): Promise<void> {
    await this.checkTarget()
    if (this.request.identity !== this.steps.identity) throw staleControl()
    await this.showTab()
    this.steps.raiseWindow()
  }

  private async cancel(): Promise<void> {
    const { taskId, executionTaskId, steps } = this
    await this.checkTarget()
    // Both checks travel as one callback, so the session manager can repeat them at its own point
    // in the cancellation.
    await this.control.cancel(this.operationId, checkControl =>
      this.dependencies.sessionManager.cancelBrowserTask(steps.accountKey, taskId, executionTaskId, () => {
        steps.check()
        checkControl()
      }),
    )
  }

  private async endQuestion(): Promise<void> {
    const { sessionManager } = this.dependencies
    const { taskId, steps } = this
    // Without `questionTaskId` the question is taken to belong to the main task, not to the
    // execution named in the request.
    const { questionKey, questionRevision, questionTaskId: executionTaskId = taskId, requestId } = this.request
    const { control: phase } = await this.checkTarget()
    const { pending } = await sessionManager.browserBlockers(steps.accountKey, taskId, this.executionTaskId)
    const question = pending.find(one => one.key === questionKey && one.executionTaskId === executionTaskId)
    // The user must hold the browser, and the question must be the revision they saw: an answer to
    // revision 1 fails once it stands at 2.
    if (phase !== 'human' || question?.purpose !== 'human_action' || question.revision !== questionRevision) {
      throw new Error('HITL_STALE')
    }
    await sessionManager.endBrowserQuestion(steps.accountKey, taskId, {
      key: question.key,
      expectedRevision: question.revision,
      submissionId: typeof requestId === 'string' ? requestId : '',
      executionTaskId,
      check: () => this.checkTarget(),
    })
    // Recorded before the tab is checked and shown, so the receipt is kept even if one of those
    // steps fails.
    this.record('question_receipt')
    await this.checkTarget()
    await this.showTab()
  }

  private async pause(): Promise<void> {
    await this.checkTarget()
    const { phase, error } = this.control.lease
    // A pause that got stuck with an error may be tried again; one still under way without an
    // error may not.
    const isAgents = phase === 'agent' || (phase === 'pausing' && error !== undefined)
    // Calling off a resume is a pause too, but is accepted only while the lease is `resuming`.
    if (this.request.kind === 'pause' ? !isAgents : phase !== 'resuming') throw staleControl()
    await this.control.pause()
  }

  private async resume(): Promise<void> {
    const { researchBrowser, sessionManager, observeResume } = this.dependencies
    const { taskId, executionTaskId, operationId } = this
    const { accountKey } = this.steps
    await this.checkTarget('tab')
    researchBrowser.assertAgentToolsEnabled()
    await researchBrowser.handOver?.driver.waitForResumeInput(taskId, operationId)
    // Checked a second time because the wait for input gives the tab or the lease time to change.
    await this.checkTarget('tab')
    // Refused before `recover` begins, so no resume is started that could not be completed.
    if (!observeResume) throw new Error('RESUME_OBSERVER_UNAVAILABLE')
    // Drops the readiness and keeps the errors: these callers only need to know that the resume
    // still holds.
    const check = async () => void (await this.checkResuming())
    await recover(this.control, operationId, {
      source: 'user_button',
      check,
      ready: () => this.untilReady(),
      observe: () => observeResume(accountKey, taskId, check),
      notify: () => {
        // Read when notifying rather than up front, so it names the attempt the lease holds at
        // that moment.
        const attemptId = this.control.lease.resumeAttemptId ?? ''
        return sessionManager.continueBrowser(accountKey, taskId, { operationId, executionTaskId, attemptId, check })
      },
    })
  }

  private async untilReady(): Promise<void> {
    // An error from the check ends the wait at once; only an agent that stays unready runs into
    // the limit.
    const isReady = await poll(() => this.checkResuming(), { everyMs: readyPollMs, limitMs: readyLimitMs })
    if (!isReady) throw new Error('RESUME_DISPATCH_TIMEOUT')
  }

  /** Returns whether the agent can be given the browser now. */
  private async checkResuming(): Promise<boolean> {
    const { researchBrowser, sessionManager } = this.dependencies
    const { taskId, executionTaskId, steps } = this
    steps.check()
    if (steps.isSleeping()) throw staleControl()
    await sessionManager.checkBrowserTask(steps.accountKey, taskId)
    const isReady = await sessionManager.browserResumeReady(steps.accountKey, taskId, executionTaskId)
    // Repeated because two awaits lie between this and the first check.
    steps.check()
    researchBrowser.assertAgentToolsEnabled()
    // Another operation, tab or execution would have moved the epoch on.
    const { phase, epoch } = this.control.lease
    // Resuming itself raises the epoch by one. A request made at epoch 4 expects 5 here; at 6
    // something else has intervened, and 6 - 1 no longer equals 4.
    if (phase !== 'resuming' || epoch - 1 !== this.request.epoch) throw staleControl()
    return isReady
  }

  private async showTab(): Promise<void> {
    const { taskId, tabId } = this
    await this.steps.prepareNavigation(taskId)
    // Preparing can take time, so the target is confirmed again and the owner epoch for the
    // activation comes from this fresh state.
    const { ownerEpoch } = await this.checkTarget()
    if (tabId) await this.dependencies.researchBrowser.action({ kind: 'activate', taskId, tabId, ownerEpoch })
    await this.steps.showTask(taskId, 'web')
  }

  /** `read` asks only for the same browser, `lease` also for the same hand-over, and `tab` also that the tab exists. */
  private async checkTarget(mode: 'read' | 'lease' | 'tab' = this.tabId ? 'tab' : 'lease') {
    const { researchBrowser, sessionManager } = this.dependencies
    const { taskId, executionTaskId, steps, request } = this
    // The only await comes first. Everything after it runs in one go, so the returned state and
    // the comparisons belong to the same moment.
    await sessionManager.browserTaskMetadata(steps.accountKey, taskId, executionTaskId)
    steps.check()
    const state = researchBrowser.taskControlStates().find(one => one.taskId === taskId)
    if (!state) throw new Error('TASK_UNAVAILABLE')
    if (state.ownerEpoch !== request.ownerEpoch) throw new Error('OWNER_MISMATCH')
    if (mode === 'read') return state
    const tab = state.tabs.find(({ id }) => id === this.tabId)
    if (mode === 'tab' && !tab) throw new Error('TAB_NOT_FOUND')
    // The same defaults as in the status entries, so a request made from an entry without a lease
    // still matches.
    const { epoch = 0, operationId = '' } = state.lease ?? {}
    if (executionTaskId !== executionOn(state, tab) || epoch !== request.epoch || operationId !== this.operationId) {
      throw staleControl()
    }
    return state
  }

  private record(action: string): void {
    recordBrowserRecovery(this.steps.accountKey, this.request, { action, result: 'success' })
  }
}
