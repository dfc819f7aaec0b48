import { setTimeout as sleep } from 'node:timers/promises'
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import { within } from '../../lib/waiting/within.ts'
import type { Stage } from './stage.ts'

/** After so long without a key, the user has stopped typing. */
const typingPauseMs = 700
/** Input that opens a dialog or hangs its page isn't answered, and the user mustn't wait for it. */
const longestLoanMs = 500

/**
 * Chromium sends keys to whatever has the focus, no matter for which guest they were meant, and a click takes the focus
 * along. So each piece of a program's input borrows the focus, in a pause of the user's typing.
 */
export class FocusLoans {
  private readonly loans = new SerialQueue()
  /** Not yet heard of from its guest. */
  private sentKey: { guestId: number; key: string } | undefined
  private lastKey: { at: number; guestId: number | undefined } | undefined

  constructor(private readonly stage: Stage) {}

  /** In a guest, or else in the window's page. */
  userTyped(guestId?: number): void {
    this.lastKey = { at: performance.now(), guestId }
  }

  /** A key that has reached a hidden guest was meant for the window, and came during a loan. */
  guestHeard(key: string, { id, takesUserInput }: { id: number; takesUserInput: boolean }): void {
    const { sentKey } = this
    if (sentKey?.guestId === id && sentKey.key === key) this.sentKey = undefined
    else this.userTyped(takesUserInput ? id : undefined)
  }

  /** `send` hears whether the guest has the focus: it can't while the window shows a modal dialog. */
  async lend<T>(guestId: number, send: (hasFocus: boolean) => Promise<T>, pressedKey?: string): Promise<T> {
    const { answer } = await this.loans.run(async () => {
      await this.untilUserPauses(guestId)
      const hasFocus = await this.stage.call('lendFocus', guestId)
      if (pressedKey !== undefined) this.sentKey = { guestId, key: pressedKey }
      const answer = send(hasFocus)
      await within(longestLoanMs, Promise.allSettled([answer]))
      this.stage.post('returnFocus')
      return { answer }
    })
    return answer
  }

  /** Sends after the loans that were asked for before. */
  inTurn<T>(send: () => Promise<T>): Promise<T> {
    return this.loans.idle().then(send)
  }

  private async untilUserPauses(guestId: number): Promise<void> {
    while (this.lastKey && this.lastKey.guestId !== guestId) {
      const leftMs = this.lastKey.at + typingPauseMs - performance.now()
      if (leftMs <= 0) return
      await sleep(leftMs, undefined, { ref: false })
    }
  }
}
