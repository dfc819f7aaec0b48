/*
 * Holds the open questions of pages and turns each into a promise that one answer settles. A
 * question can end through the user's answer, the time limit, the caller's signal or a
 * cancellation, and all four go through the same `finish`. The map of pending entries is the
 * shared state, and its insertion order decides which question of a task comes first.
 */
import type { SiteAnswer, SiteChallenge } from '../../../common/browser/index.ts'
import type { Timers } from '../../../lib/waiting/timers.ts'
import type { BrowserTab } from '../tabs/browser-tab.ts'
import type { BrowserTask } from '../tabs/browser-task.ts'

const pendingLimit = 8
const answerLimitMs = 120_000
const refusal: SiteAnswer = { accepted: false }

export type SiteQuestion = Omit<SiteChallenge, 'id' | 'tabId'>

interface Pending {
  challenge: SiteChallenge
  finish(answer: SiteAnswer): void
}

interface SiteQuestionsDependencies {
  timers: Timers
  newId(): string
  asked(task: BrowserTask, message: string): void
  changed(task: BrowserTask): void
}

/** What websites are waiting to hear from the user: at most one question for each tab, and each is answered once. */
export class SiteQuestions {
  private readonly pending = new Map<BrowserTab, Pending>()

  constructor(private readonly dependencies: SiteQuestionsDependencies) {}

  /** Resolves to nothing when there are too many questions to show this one. The signal refuses it. */
  async ask(tab: BrowserTab, question: SiteQuestion, signal: AbortSignal): Promise<SiteAnswer | undefined> {
    const { timers, newId, asked, changed } = this.dependencies
    // A signal that has already aborted fires no further event, so without this check its question
    // would stay until the time limit. The limit of 8 counts the tabs of all tasks together.
    if (signal.aborted || this.pending.size >= pendingLimit || this.pending.has(tab)) return undefined
    return new Promise(resolve => {
      const refuse = () => finish(refusal)
      const cancelTimer = timers.after(answerLimitMs, refuse)
      // Whichever end comes first removes the timer, the listener and the entry, which leaves no
      // other way to reach this question.
      const finish = (answer: SiteAnswer) => {
        cancelTimer()
        signal.removeEventListener('abort', refuse)
        this.pending.delete(tab)
        resolve(answer)
        changed(tab.task)
      }
      signal.addEventListener('abort', refuse)
      // Stored before the callbacks run, so that one which looks up the first question already
      // finds it.
      this.pending.set(tab, { challenge: { ...question, id: newId(), tabId: tab.id }, finish })
      asked(tab.task, question.message)
      changed(tab.task)
    })
  }

  first(task: BrowserTask): SiteChallenge | undefined {
    return this.of(task)[0]?.challenge
  }

  /** Returns whether the task had that question. */
  answer(task: BrowserTask, challengeId: unknown, answer: SiteAnswer): boolean {
    const pending = this.of(task).find(({ challenge }) => challenge.id === challengeId)
    pending?.finish(answer)
    return pending !== undefined
  }

  cancelFor(tab: BrowserTab): void {
    this.pending.get(tab)?.finish(refusal)
  }

  private of(task: BrowserTask): Pending[] {
    return [...this.pending].filter(([tab]) => tab.task === task).map(([, pending]) => pending)
  }
}
