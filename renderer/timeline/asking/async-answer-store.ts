import { type AsyncAnswerRecord, isAnswerInDoubt } from '../../../common/questions/index.ts'
import type { AsyncQuestion } from '../../../common/runtime/index.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { type CancelTimer, Store } from '../../base/index.ts'

type Operation = 'draft' | 'submit' | 'reconcile'

/** Rejects with the words to show. */
type SendAnswer = (operation: Operation, answers?: string[]) => Promise<unknown>

interface AsyncAnswerState {
  answers: string[]
  working?: Exclude<Operation, 'draft'>
  error: string
  /** Apart, so that a draft that is saved doesn't wipe out why a submission failed. */
  draftError: string
}

const draftDelayMs = 350

export function isAnswerLocked(record: AsyncAnswerRecord | undefined): boolean {
  return record !== undefined && (record.status === 'answered' || isAnswerInDoubt(record))
}

/** The answers to questions that the agent doesn't wait for, until they are sent. */
export class AsyncAnswerStore extends Store<AsyncAnswerState> {
  private isUnsaved = false
  private cancelDraft?: CancelTimer

  constructor(
    questions: AsyncQuestion[],
    private record: AsyncAnswerRecord | undefined,
    private readonly send: SendAnswer,
  ) {
    const answers = questions.map(({ options }, index) => record?.answers[index] ?? options?.[0] ?? '')
    super({ answers, error: '', draftError: '' })
  }

  protected override onStart(): void {
    this.endWithView(() => void this.saveDraft())
  }

  follow(record: AsyncAnswerRecord | undefined): void {
    this.record = record
  }

  answer(position: number, text: string): void {
    this.set({ answers: this.state.answers.with(position, text), error: '', draftError: '' })
    this.isUnsaved = true
    this.cancelDraft?.()
    this.cancelDraft = this.timers.after(draftDelayMs, () => this.saveDraft())
  }

  async saveDraft(): Promise<void> {
    if (!this.isUnsaved || this.state.working || isAnswerLocked(this.record) || this.isRefused()) return
    this.set({ draftError: await this.sendAnswers('draft') })
  }

  async submit(): Promise<void> {
    if (this.state.working || isAnswerLocked(this.record)) return
    this.set({ working: 'submit', error: '', draftError: '' })
    this.set({ error: await this.sendAnswers('submit'), working: undefined })
  }

  async reconcile(): Promise<void> {
    if (this.state.working) return
    this.set({ working: 'reconcile', error: '' })
    const error = await this.send('reconcile').then(() => '', textOf)
    this.set({ error, working: undefined })
  }

  /** The refused answers are stored already. Saved as a draft, they would lose the reason that stands with them. */
  private isRefused(): boolean {
    const { status, answers } = this.record ?? {}
    return status === 'failed' && this.state.answers.every((answer, index) => answer === answers?.[index])
  }

  /** Returns why it failed, or the empty text. */
  private async sendAnswers(operation: 'draft' | 'submit'): Promise<string> {
    this.isUnsaved = false
    try {
      await this.send(operation, this.state.answers)
      return ''
    } catch (failure) {
      this.isUnsaved = true
      return textOf(failure)
    }
  }
}

function textOf(failure: unknown): string {
  return failureText(failure, '答复未保存，请重试。')
}
