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
    super({ answers: questions.map(({ options }, index) => record?.answers[index] ?? options?.[0] ?? ''), error: '' })
  }

  protected override onStart(): void {
    this.endWithView(() => void this.saveDraft())
  }

  follow(record: AsyncAnswerRecord | undefined): void {
    this.record = record
  }

  answer(position: number, text: string): void {
    this.set({ answers: this.state.answers.with(position, text), error: '' })
    this.isUnsaved = true
    this.cancelDraft?.()
    this.cancelDraft = this.timers.after(draftDelayMs, () => this.saveDraft())
  }

  async saveDraft(): Promise<void> {
    if (!this.isUnsaved || this.state.working || isAnswerLocked(this.record) || this.isRefused()) return
    await this.sendAnswers('draft')
  }

  async submit(): Promise<void> {
    if (this.state.working || isAnswerLocked(this.record)) return
    this.set({ working: 'submit', error: '' })
    await this.sendAnswers('submit')
    this.set({ working: undefined })
  }

  async reconcile(): Promise<void> {
    if (this.state.working) return
    this.set({ working: 'reconcile', error: '' })
    await this.send('reconcile').catch(failure => this.show(failure))
    this.set({ working: undefined })
  }

  /** The refused answers are stored already. Saved as a draft, they would lose the reason that stands with them. */
  private isRefused(): boolean {
    const { status, answers } = this.record ?? {}
    return status === 'failed' && this.state.answers.every((answer, index) => answer === answers?.[index])
  }

  private async sendAnswers(operation: 'draft' | 'submit'): Promise<void> {
    this.isUnsaved = false
    try {
      await this.send(operation, this.state.answers)
    } catch (failure) {
      this.isUnsaved = true
      this.show(failure)
    }
  }

  private show(failure: unknown): void {
    this.set({ error: failureText(failure, '答复未保存，请重试。') })
  }
}
