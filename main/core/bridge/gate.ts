/*
 * Stands between the window's messages and the handlers of the main process. A request passes the
 * page check, a wait while an update is installed, the check for shutting down and the channel
 * rules before its handler runs. Whatever is thrown on the way becomes a failure answer, so the
 * page gets a result rather than a rejection. The state is read at each request, and the handlers
 * may be registered after the gate is built.
 */
import type { BridgeFailure, BridgeResult, GatedChannel } from '../../../common/bridge/index.ts'
import { gatedRequests } from '../../../common/bridge/index.ts'
import type { Edition } from '../../../common/build.ts'
import { DesktopError, type ErrorCode, toDesktopError } from '../../../common/errors/index.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { SingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { poll } from '../../../lib/waiting/poll.ts'
import type { Messages, Sender } from '../../../shell/index.ts'
import type { DesktopState } from '../desktop-state.ts'
import type { WindowSlot } from '../window/window-slot.ts'
import type { RegisterHandler } from './channel-types.ts'
import { reportFailure } from './failure-report.ts'
import { checkChannelOpen } from './gate-rules.ts'

interface GateDependencies {
  messages: Messages
  mainWindow: WindowSlot
  state: DesktopState
  edition: Edition
}

const gatedChannels = Object.keys(gatedRequests) as GatedChannel[]
/**
 * Either code from any channel makes the gate emit `session-lost`.
 */
const sessionLostCodes: ErrorCode[] = ['SESSION_INVALID', 'LOGIN_REQUIRED']

/** Every request of the window passes here: it decides whether it may run, and answers with a `BridgeResult`. */
export class Gate {
  /** `session-lost`: a request found nobody signed in, so what is cached for the account should close. */
  readonly events = new Emitter<{ 'session-lost': [] }>()
  private readonly handlers = new Map<GatedChannel, (payload: unknown, pageId: number) => unknown>()
  private inFlight = 0
  /**
   * Shared by all waiting requests, so a single poll serves them however many there are.
   */
  private readonly installationEnd = new SingleFlight<unknown>()

  constructor(private readonly dependencies: GateDependencies) {
    // Listens on all gated channels from the start. A request that comes before its handler is
    // registered gets a failure as its answer.
    for (const channel of gatedChannels) {
      dependencies.messages.handle(channel, (payload, sender) => this.answer(channel, payload, sender))
    }
  }

  get requestsInFlight(): number {
    return this.inFlight
  }

  readonly registerHandler: RegisterHandler = (channel, handler) => {
    // A second handler would silently replace the first, so a double registration stops the
    // program's start instead.
    if (this.handlers.has(channel)) throw new Error(`${channel} has a handler already`)
    this.handlers.set(channel, handler)
  }

  /**
   * The page comes first, so that a foreign page learns nothing of the application's state.
   */
  checkBridgeSender(sender: Sender): void {
    this.checkPage(sender)
    if (this.dependencies.state.isShuttingDown) throw new DesktopError('SHUTTING_DOWN', '应用正在退出。')
  }

  private checkPage(sender: Sender): void {
    if (this.dependencies.mainWindow.isMainPage(sender)) return
    throw new DesktopError('FORBIDDEN', '不允许此页面调用桌面功能。')
  }

  private async answer(channel: GatedChannel, payload: unknown, sender: Sender): Promise<BridgeResult<unknown>> {
    const { edition, state } = this.dependencies
    try {
      // Checked before the wait, so that a foreign page is refused at once and not held until the
      // installation ends.
      this.checkPage(sender)
      // An update may yet fail. Views that were refused meanwhile would go on saying that the application is quitting.
      if (state.updating && channel !== 'vrd:install-update') await this.untilInstallationEnded()
      // Checks the page again, because the window may have changed during the wait. It also
      // refuses a second `vrd:install-update`, which didn't wait.
      this.checkBridgeSender(sender)
      // Read only after the wait, as the conditions may have changed during it.
      const conditions = {
        edition,
        localStoragePreparing: state.localStoragePreparing,
        restoringAccount: state.restoringAccount,
        releaseBlocked: state.notices.policy.state === 'blocked',
      }
      checkChannelOpen(channel, conditions, payload)
      return { ok: true, value: await this.run(channel, payload, sender.pageId) }
    } catch (thrown) {
      return this.refuse(channel, thrown)
    }
  }

  /** One wait for all, so that the requests go on in their order. */
  private untilInstallationEnded(): Promise<unknown> {
    const hasEnded = () => !this.dependencies.state.updating
    // Looks every 100 ms and has no limit, so the requests wait for as long as `updating` stays
    // true.
    return this.installationEnd.run(() => poll(hasEnded, { everyMs: 100, limitMs: Number.POSITIVE_INFINITY }))
  }

  private async run(channel: GatedChannel, payload: unknown, pageId: number): Promise<unknown> {
    const handler = this.handlers.get(channel)
    if (!handler) throw new Error(`${channel} has no handler`)
    // Counted only once a handler is found, and lowered in `finally`, so that a failing handler
    // can't leave the count too high.
    this.inFlight++
    try {
      // The `await` is needed: if the bare promise were returned, `finally` would lower the count
      // while the handler is still at work.
      return await handler(payload, pageId)
    } finally {
      this.inFlight--
    }
  }

  private refuse(channel: GatedChannel, thrown: unknown): BridgeFailure {
    const error = toDesktopError(thrown)
    const { code, details } = error
    // Gets the raw `thrown` value as well, from which the fingerprint is made. The page sees only
    // what `toDesktopError` made of it.
    reportFailure(channel, error, thrown)
    if (sessionLostCodes.includes(code)) this.events.emit('session-lost')
    // The handler's text may ask for a login, which the enterprise edition excludes. Only the
    // message changes; the code stays the same for the page.
    const needsOwnModel = this.dependencies.edition === 'enterprise' && code === 'MODEL_CONFIG_REQUIRED'
    const message = needsOwnModel ? '请先在设置中配置模型。' : error.message
    return { ok: false, code, message, ...(details && { details }) }
  }
}
