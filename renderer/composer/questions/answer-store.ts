import {
  type HitlAction,
  type HitlQuestionRecord,
  type HitlReconcileAction,
  isHitlOpen,
  isHitlSettled,
} from '../../../common/questions/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { LatestRun, Store } from '../../base/index.ts'

export type SendHitlAction = (action: HitlAction | HitlReconcileAction) => Promise<unknown>

/** Each has its own error, so that a heartbeat that gets through doesn't wipe out why a submission didn't. */
type Channel = 'submit' | 'draft' | 'notify'

interface AnswerState {
  /** As typed. */
  answers: string[]
  errors: Partial<Record<Channel, string>>
  now: number
  /** Somebody is answering, or the desktop can't be reached: no countdown is true any more. */
  interacted: boolean
}

const heartbeatMs = 1000

/** An answer that is on its way, or in doubt, leaves nothing to keep from answering itself. */
export const isAnswerable = (record: HitlQuestionRecord): boolean =>
  isHitlOpen(record) && record.status !== 'submitting' && record.status !== 'uncertain'

/** One question of one session, while its form is shown. */
export class AnswerStore extends Store<AnswerState> {
  private readonly submissionId = newId()
  private readonly runs = {
    submit: new LatestRun(this.signal),
    draft: new LatestRun(this.signal),
    notify: new LatestRun(this.signal),
  }
  private draftsInFlight = 0

  constructor(
    private record: HitlQuestionRecord,
    private readonly sendAction: SendHitlAction,
  ) {
    super({ answers: record.answers, errors: {}, now: Date.now(), interacted: false })
  }

  protected override onStart(): void {
    // The desktop answers a timed question by itself only while it hears that the question is on screen.
    this.timers.every(heartbeatMs, () => {
      if (!isAnswerable(this.record)) return
      this.set({ now: Date.now() })
      void this.send('notify', { operation: 'heartbeat' })
    })
  }

  follow(record: HitlQuestionRecord): void {
    const isNews = record.revision !== this.record.revision || record.status !== this.record.status
    this.record = record
    if (!isNews) return
    if (isHitlSettled(record)) this.set({ errors: {} })
    this.takeStoredAnswers()
  }

  interact(): void {
    if (!isAnswerable(this.record)) return
    this.set({ interacted: true })
    void this.send('notify', { operation: 'interact' })
  }

  async answer(index: number, value: string): Promise<void> {
    this.interact()
    this.set({ answers: this.state.answers.with(index, value) })
    this.draftsInFlight++
    await this.send('draft', { operation: 'draft' })
    this.draftsInFlight--
  }

  submit(): Promise<void> {
    this.interact()
    return this.send('submit', { operation: 'submit', submissionId: this.submissionId })
  }

  reconcile(): Promise<void> {
    return this.send('submit', { operation: 'reconcile' })
  }

  /** What was typed is newer than the record while its save is under way, or has failed. */
  private takeStoredAnswers(): void {
    const isSaved = this.draftsInFlight === 0 && !this.state.errors.draft
    if (isSaved || isHitlSettled(this.record)) this.set({ answers: this.record.answers })
  }

  private send(channel: Channel, action: Omit<HitlAction, 'key'> | Omit<HitlReconcileAction, 'key'>): Promise<void> {
    const request = { key: this.record.key, answers: this.state.answers, ...action }
    return this.runs[channel].run(
      () =>
        this.sendAction(request).then(
          () => undefined,
          failure => failureText(failure, '答复未保存，请重试。'),
        ),
      error => {
        if (isHitlSettled(this.record) || error === this.state.errors[channel]) return
        this.set({
          errors: { ...this.state.errors, [channel]: error },
          interacted: this.state.interacted || Boolean(error),
        })
      },
    )
  }
}
