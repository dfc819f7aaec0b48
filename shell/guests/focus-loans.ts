import { setTimeout as sleep } from 'node:timers/promises'
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import { within } from '../../lib/waiting/within.ts'
import type { Stage } from './stage.ts'

/** After so long without a key, the user has stopped typing. */
const typingPauseMs = 700
/** The same in the middle of a word: an input method that loses the focus leaves that as it was spelt. */
const composingPauseMs = 3000
/** Input that opens a dialog or hangs its page isn't answered, and the user mustn't wait for it. */
const longestLoanMs = 500

interface Key {
  isComposing: boolean
}

/**
 * Chromium sends keys to whatever has the focus, no matter for which guest they were meant, and a click takes the focus
 * along. So each piece of a program's input borrows the focus, in a pause of the user's typing.
 */
export class FocusLoans {
  private readonly loans = new SerialQueue()
  /** Not yet heard of from its guest. */
  private sentKey: { guestId: number; key: string } | undefined
  private lastKey: { at: number; pauseMs: number; guestId: number | undefined } | undefined

  constructor(private readonly stage: Stage) {}

  /** In a guest, or else in the window's page. */
  userTyped({ isComposing }: Key, guestId?: number): void {
    this.lastKey = { at: performance.now(), pauseMs: isComposing ? composingPauseMs : typingPauseMs, guestId }
  }

  /** A key that has reached a hidden guest was meant for the window, and came during a loan. */
  guestHeard(key: Key & { key: string }, { id, takesUserInput }: { id: number; takesUserInput: boolean }): void {
    const { sentKey } = this
    if (sentKey?.guestId === id && sentKey.key === key.key) this.sentKey = undefined
    else this.userTyped(key, takesUserInput ? id : undefined)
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
      const leftMs = this.lastKey.at + this.lastKey.pauseMs - performance.now()
      if (leftMs <= 0) return
      // A word may end sooner.
      await sleep(Math.min(leftMs, typingPauseMs), undefined, { ref: false })
    }
  }
}
