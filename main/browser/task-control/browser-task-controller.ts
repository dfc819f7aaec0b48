/*
 * Turns session, browser and power events into one task overview, and carries out what the window
 * asks about a task. Events lead through changed to a paced publish, which reads a snapshot,
 * pushes it if it differs and then announces matters. Requests enter at invoke, run under the
 * account scope taken at their start, and are answered with a fresh snapshot. Because the account
 * may change during any wait, the scope is checked again after waiting, before results are used.
 * What was remembered for an account is dropped when its identity is renewed.
 */
import type { BridgeResult } from '../../../common/bridge/index.ts'
import { asErrorCode } from '../../../common/errors/index.ts'
import type { NotificationPreferences } from '../../../common/settings/index.ts'
import {
  type BrowserTaskStatusEntry,
  buildTaskOverview,
  emptyTaskOverview,
  isWaitingForHuman,
  type TaskOverview,
  type TaskStatusEntry,
  ViewSender,
} from '../../../common/workbench/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { Sender, Shell } from '../../../shell/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import type { SessionManager } from '../../sessions/index.ts'
import type { ResearchBrowser } from '../research-browser.ts'
import { ControlIdentity, type ControlScope } from './control-identity.ts'
import { type ControlRequest, readControlRequest } from './control-request.ts'
import { NavigationHandshake } from './navigation-handshake.ts'
import { PacedJob } from './paced-job.ts'
import { recordBrowserRecovery } from './record-browser-recovery.ts'
import { RememberedRequests } from './remembered-requests.ts'
import { type NotifiedMatter, TaskNotifications } from './task-notifications.ts'

const heartbeatMs = 2000

/** What the controller lends to a request about a hand-over. */
export interface ControlSteps extends ControlScope {
  /**
   * Asks for the present state, so it can be called again after a wait.
   */
  isSleeping(): boolean
  /**
   * Rejects when the draft was not saved, or when the account has changed meanwhile.
   */
  prepareNavigation(taskId: string): Promise<void>
  /** Selects the task, and has the window show it. */
  showTask(taskId: string, view: 'web' | 'chat'): Promise<void>
  raiseWindow(): void
}

export interface HandOverPort {
  /**
   * Its entries go into the same overview as the tasks, once the scope has been checked again.
   */
  listEntries(tasks: TaskStatusEntry[], scope: ControlScope): Promise<BrowserTaskStatusEntry[]>
  /**
   * Gets each kind of request except 'state', 'viewing' and 'openTask'. A rejection becomes the
   * answer to the window.
   */
  carryOut(request: ControlRequest, steps: ControlSteps): Promise<void>
  /**
   * Called when the computer goes to sleep. Waking has no counterpart here.
   */
  pauseForSleep(): void
}

export interface BrowserTaskControllerDependencies extends Pick<DesktopCore, 'mainWindow' | 'presence' | 'push'> {
  shell: Pick<Shell, 'messages' | 'notifications' | 'power'>
  researchBrowser: Pick<ResearchBrowser, 'action' | 'events'>
  sessionManager: Pick<SessionManager, 'events' | 'taskStatus' | 'openStatusTask' | 'openBrowserTask' | 'heartbeatHitl'>
  /** Only where agent and user take turns at the pages. */
  handOver?: HandOverPort
  /** Throws while nobody is signed in. */
  accountKey(): string
  /**
   * A change of this number ends running requests even if the key stays the same.
   */
  accountRevision(): number
  preferences(): Promise<NotificationPreferences>
  showAttentionCount(count: number): void
  newId(): string
}

/** Keeps the window, the tray and the desktop's notifications told of the tasks, and takes the user to one. */
export class BrowserTaskController {
  private readonly timers = new Timers()
  private readonly requests = new RememberedRequests()
  private readonly publication = new PacedJob(() => this.publish())
  private readonly identity: ControlIdentity
  private readonly navigation: NavigationHandshake
  private readonly notifications: TaskNotifications
  private readonly subscriptions: Unsubscribe[]
  /** With thousands of sessions a whole overview would hold up the thread at each change of one. */
  private readonly views = new ViewSender('taskId')
  /**
   * The overview last pushed, as JSON, so that an unchanged one is not sent again.
   */
  private lastSnapshot = ''
  private sleeping = false

  constructor(private readonly dependencies: BrowserTaskControllerDependencies) {
    const { shell, presence, researchBrowser, sessionManager } = dependencies
    // The callback reaches for the notifications, which are assigned further down, so it must not
    // run before the constructor has got there.
    this.identity = new ControlIdentity({ ...dependencies, renewed: () => this.forgetAccount() })
    this.navigation = new NavigationHandshake(dependencies)
    this.notifications = new TaskNotifications({
      notifications: shell.notifications,
      preferences: dependencies.preferences,
      presence: () => presence.presence(),
      // The task stays in the overview, where the user finds it.
      clicked: matter => this.openNotified(matter).catch(() => {}),
    })
    this.subscriptions = [
      shell.messages.handle('vrd:browser-task-control', (payload, sender) => this.invoke(payload, sender)),
      shell.messages.handle('vrd:task-navigation-ready', (report, sender) => {
        // Throws before the report is looked at, so another page cannot confirm a draft.
        this.checkSender(sender)
        this.navigation.acknowledge(report)
      }),
      researchBrowser.events.on('collaboration', this.changed),
      sessionManager.events.on('change', this.changed),
      shell.power.on('suspend', () => this.setSleeping(true)),
      shell.power.on('resume', () => this.setSleeping(false)),
    ]
    // A beat that fails, as while nobody is signed in, is followed by the next.
    this.timers.every(heartbeatMs, () => this.sleeping || sessionManager.heartbeatHitl().catch(() => {}))
    // The first overview goes out without waiting for an event.
    this.changed()
  }

  /**
   * An arrow function, because it is handed to the emitters without its object. The identity is
   * looked up at once and not only when the paced job runs, so that a switch of account is noticed
   * while an earlier publication is still reading.
   */
  readonly changed = (): void => {
    this.identity.current()
    this.publication.request()
  }

  preferencesChanged(preferences: NotificationPreferences): void {
    this.identity.current()
    this.notifications.preferencesChanged(preferences)
  }

  close(): void {
    // Listeners go first, so that no event starts work in parts that are closing. The list is
    // emptied on the way, and a second call has nothing left to unsubscribe.
    for (const unsubscribe of this.subscriptions.splice(0)) unsubscribe()
    // Closing the navigation also ends an opening that waits for the window, with SERVICE_CLOSED.
    for (const part of [this.identity, this.timers, this.publication, this.navigation]) part.close()
    this.forgetAccount()
  }

  /**
   * Failures come back as an answer and not as a rejection. The same scope serves the work and the
   * snapshot after it, so a request that outlives its account is refused and never answered with
   * the next account's tasks.
   */
  private async invoke(payload: unknown, sender: Sender): Promise<BridgeResult<object>> {
    try {
      this.checkSender(sender)
      const { readerId } = fieldsOf(payload)
      const request = readControlRequest(payload)
      const scope = this.identity.current()
      scope.check()
      // A repeated request id joins the first run, and is refused with REQUEST_CHANGED if the
      // request differs.
      await this.requests.run(request, () => this.carryOutRecorded(request, scope))
      return { ok: true, value: this.views.pack(await this.snapshot(scope), readerId) }
    } catch (error) {
      // The code is the same for each failure, and the message tells them apart, such as
      // STALE_CONTROL.
      return { ok: false, code: asErrorCode('BROWSER_CONTROL_UNAVAILABLE'), message: messageOf(error) || '操作未完成' }
    } finally {
      // Also after a failure, since some steps may have taken effect before it.
      this.changed()
    }
  }

  private checkSender(sender: Sender): void {
    if (!this.dependencies.mainWindow.isMainPage(sender)) throw new Error('INVALID_SENDER')
  }

  private async carryOutRecorded(request: ControlRequest, scope: ControlScope): Promise<void> {
    // Only requests with an epoch are recorded, and 'recoveryShown' is not, even with one.
    if (request.epoch === undefined || request.kind === 'recoveryShown') return this.carryOut(request, scope)
    const action = request.kind === 'open' ? 'view' : request.kind
    recordBrowserRecovery(scope.accountKey, request, { action, result: 'pending' })
    try {
      await this.carryOut(request, scope)
      recordBrowserRecovery(scope.accountKey, request, { action, result: 'success' })
    } catch (error) {
      recordBrowserRecovery(scope.accountKey, request, { action, result: 'failed', code: messageOf(error) })
      // Passed on after recording, so that the window still gets the refusal.
      throw error
    }
  }

  private async carryOut(request: ControlRequest, scope: ControlScope): Promise<void> {
    const { kind, identity, taskId, view } = request
    const { handOver } = this.dependencies
    // Needs no identity, because this is how the window learns the current one.
    if (kind === 'state') return
    if (kind !== 'viewing' && kind !== 'openTask') {
      if (!handOver) throw new Error('BROWSER_CONTROL_RETIRED')
      return handOver.carryOut(request, this.stepsFor(scope))
    }
    // The window must have acted on the overview of this very account. A missing task id is
    // refused too, while null passes.
    if (identity !== scope.identity || taskId === undefined) throw new Error('STALE_CONTROL')
    if (kind === 'viewing') this.notifications.viewing = taskId
    else await this.openTask(taskId ?? '', view, this.stepsFor(scope))
  }

  private async openTask(taskId: string, view: ControlRequest['view'], steps: ControlSteps): Promise<void> {
    const { sessionManager, researchBrowser } = this.dependencies
    // Comes before anything that changes the selection: if the draft cannot be saved, the window
    // stays where it is.
    await steps.prepareNavigation(taskId)
    await sessionManager.openStatusTask(steps.accountKey, taskId)
    // The browser call below knows nothing of accounts, so the scope is checked here.
    steps.check()
    const { control } = await researchBrowser.action({ kind: 'state', taskId })
    // A view named in the request wins. Otherwise control by 'human' leads to the web page, and
    // any other, such as 'idle', to the chat.
    await steps.showTask(taskId, view ?? (control === 'human' ? 'web' : 'chat'))
    steps.raiseWindow()
  }

  private stepsFor(scope: ControlScope): ControlSteps {
    const { sessionManager, push, presence } = this.dependencies
    return {
      ...scope,
      isSleeping: () => this.sleeping,
      // The check is passed on without its object, as it is when the scope is spread above, so it
      // must not depend on this.
      prepareNavigation: taskId => this.navigation.prepare(taskId).then(scope.check),
      async showTask(taskId, view) {
        scope.check()
        await sessionManager.openBrowserTask(scope.accountKey, taskId)
        // Selecting the task takes time, and the push must not reach a window that has changed
        // accounts since.
        scope.check()
        push('vrd:browser-open-task', taskId, view)
      },
      raiseWindow: presence.show,
    }
  }

  private async openNotified({ scope, taskId, attention }: NotifiedMatter): Promise<void> {
    // Reads the tasks anew, because a notification can be clicked long after its matter has ended
    // or given way to another.
    const task = (await this.snapshot(scope)).tasks.find(entry => entry.taskId === taskId)
    if (task?.attention?.id !== attention.id) return
    // Only a page held for a person by this very task counts. It is then opened through the
    // hand-over, and otherwise the task is opened like any other.
    const held = task.browserTasks.find(entry => entry.executionTaskId === taskId && isWaitingForHuman(entry.lease))
    // The fixed fields come last and override those of the held entry. This path bypasses both the
    // remembered requests and the recording.
    await this.carryOut({ ...held, kind: held ? 'open' : 'openTask', identity: scope.identity, taskId }, scope)
  }

  private async snapshot(scope: ControlScope): Promise<TaskOverview> {
    const { sessionManager, handOver } = this.dependencies
    // Checked before reading and again after the last wait, so that no overview mixes one
    // account's identity with another's tasks.
    scope.check()
    const tasks = await sessionManager.taskStatus(scope.accountKey)
    const browsers = (await handOver?.listEntries(tasks, scope)) ?? []
    scope.check()
    return buildTaskOverview(scope.identity, tasks, browsers)
  }

  private async publish(): Promise<void> {
    const scope = this.identity.current()
    const { accountKey, identity } = scope
    // Without an account the snapshot would be refused. An empty overview is sent instead, which
    // clears the tasks from the window.
    const overview = accountKey ? await this.snapshot(scope) : { ...emptyTaskOverview(), identity }
    const text = JSON.stringify(overview)
    if (text !== this.lastSnapshot) {
      this.lastSnapshot = text
      this.dependencies.push('vrd:task-status', this.views.packForLastReader(overview) as TaskOverview)
      // The count follows the pushes, so an unchanged overview leaves it alone.
      this.dependencies.showAttentionCount(overview.attention.total)
    }
    // What could not be announced the last time is still to be.
    await this.notifications.announce(overview, scope)
  }

  private setSleeping(sleeping: boolean): void {
    // Set before the hand-over is paused, so that isSleeping already answers true during the
    // pause.
    this.sleeping = sleeping
    if (sleeping) this.dependencies.handOver?.pauseForSleep()
    this.changed()
  }

  private forgetAccount(): void {
    // Lets the next publication push whatever it finds, and the cleared request ids can be used
    // afresh by the next account.
    this.lastSnapshot = ''
    this.requests.clear()
    this.notifications.reset()
  }
}
