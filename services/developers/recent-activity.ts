import type { TextMessage } from '../account/phone-codes.ts'
import type { Watcher } from '../watcher.ts'

interface RefusedRequest {
  at: number
  address: string
  status: number
  code: string
  message: string
}

const mostEntries = 20

/** What the developers' page shows, newest first. It lives in memory only, since it holds codes in the clear. */
export class RecentActivity {
  textMessages: TextMessage[] = []
  refusals: RefusedRequest[] = []

  constructor(private readonly now: () => number) {}

  /** A watcher that takes its notes and then tells `next`. */
  watching(next: Watcher): Watcher {
    return {
      ...next,
      textMessage: message => {
        this.textMessages = [message, ...this.textMessages].slice(0, mostEntries)
        next.textMessage(message)
      },
      refused: (request, refusal) => {
        const { status, code, message } = refusal
        const entry = { at: this.now(), address: `${request.method} ${request.path}`, status, code, message }
        this.refusals = [entry, ...this.refusals].slice(0, mostEntries)
        next.refused?.(request, refusal)
      },
    }
  }
}
