import type { Sends } from '../../../common/bridge/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { SingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { Messages } from '../../../shell/index.ts'
import type { WindowSlot } from './window-slot.ts'

const answerLimitMs = 120_000

interface CloseConfirmationDependencies {
  mainWindow: WindowSlot
  messages: Messages
  clock: Clock
}

/** Asks the page whether it may be left, so that nothing unsaved is lost. */
export class CloseConfirmation {
  private readonly question = new SingleFlight<boolean>()
  private readonly timers = new Timers()

  constructor(private readonly dependencies: CloseConfirmationDependencies) {}

  /** A page that isn't up has nothing to lose, and waiting for it would keep a dead application alive. */
  async confirmCloseWithWindow(): Promise<boolean> {
    return !this.dependencies.mainWindow.isPageUp || this.question.run(() => this.ask())
  }

  private async ask(): Promise<boolean> {
    const { mainWindow, messages, clock } = this.dependencies
    const requestId = clock.now()
    const { promise: answer, resolve } = deferred<boolean>()
    const waits = [
      messages.listen('vrd:close-response' satisfies keyof Sends, ([id, consent], sender) => {
        if (id === requestId && mainWindow.isMainPage(sender)) resolve(consent === true)
      }),
      mainWindow.events.on('page-left', () => resolve(true)),
      this.timers.after(answerLimitMs, () => resolve(false)),
    ]
    mainWindow.push('vrd:confirm-close', requestId)
    const consent = await answer
    for (const endWait of waits) endWait()
    return consent
  }
}
