import type { ApprovalChoice, ApprovalRequest } from '../../../common/conversation/index.ts'
import { Store } from '../../base/index.ts'
import type { WorkbenchStore } from '../workbench/workbench-store.ts'

interface Typed {
  sessionId: string
  approvalId: ApprovalRequest['id']
  /** By question id. */
  answers: Record<string, string>
}

type ApprovalOfSession = Omit<Typed, 'answers'>

/**
 * What was typed into the questions of approvals and isn't sent yet. It may be a secret, and ids repeat between
 * sessions, so each answer is kept for one approval of one session and no longer than that is pending.
 */
export class TypedAnswers extends Store<{ typed: Typed[] }> {
  constructor(private readonly workbench: WorkbenchStore) {
    super({ typed: [] })
  }

  protected override onStart(): void {
    this.endWithView(this.workbench.subscribe(() => this.forgetSettled()))
  }

  answersOf(approval: ApprovalOfSession): Record<string, string> {
    return this.state.typed.find(entry => isSame(entry, approval))?.answers ?? {}
  }

  type(approval: ApprovalOfSession, questionId: string, text: string): void {
    const answers = { ...this.answersOf(approval), [questionId]: text }
    this.set({ typed: [...this.state.typed.filter(entry => !isSame(entry, approval)), { ...approval, answers }] })
  }

  async decide(approval: ApprovalOfSession, decision: ApprovalChoice): Promise<void> {
    const { sessionId, approvalId: id } = approval
    // Whoever declines doesn't mean to hand over what they had begun to type.
    const input = decision === 'answer' ? { id, decision, answers: this.answersOf(approval) } : { id, decision }
    const isDecided = await this.workbench.execute({ kind: 'approve', sessionId, input })
    if (isDecided) this.forget(entry => isSame(entry, approval))
  }

  private forgetSettled(): void {
    const { sessionId, state } = this.workbench.state.view ?? {}
    if (!state) return
    this.forget(entry => entry.sessionId === sessionId && !state.approvals.some(({ id }) => id === entry.approvalId))
  }

  private forget(isOver: (entry: Typed) => boolean): void {
    const { typed } = this.state
    if (typed.some(isOver)) this.set({ typed: typed.filter(entry => !isOver(entry)) })
  }
}

function isSame(one: ApprovalOfSession, other: ApprovalOfSession): boolean {
  return one.sessionId === other.sessionId && one.approvalId === other.approvalId
}
