/*
 * Draws what the agent is waiting for: a card for a plain approval, a form for questions. A
 * decision on a card goes straight to the workbench, while the form keeps its text in the store of
 * typed answers and also decides through it.
 */
import type { ApprovalChoice, ApprovalRequest } from '../../../common/conversation/index.ts'
import { useStore } from '../../base/index.ts'
import { ApprovalCard, decisionLabels, HitlQuestionForm } from '../../timeline/index.ts'
import { Button } from '../../ui/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'

interface OfSession {
  page: WorkspaceStore
  sessionId: string
}

export function PendingApprovals({ page, sessionId, approvals }: OfSession & { approvals: ApprovalRequest[] }) {
  return approvals.map(approval => {
    const { id, questions, decisions } = approval
    // The session is part of the key, so an equal approval id in another session doesn't inherit
    // this one's component state.
    const key = `${sessionId}:${id}`
    // Both are needed: questions that can't be answered fall through to the card.
    if (questions && decisions.includes('answer'))
      return <Questions key={key} page={page} sessionId={sessionId} approval={approval} />
    const decide = (decision: ApprovalChoice) =>
      page.workbench.sessionAction({ kind: 'approve', sessionId, input: { id, decision } })
    return <ApprovalCard key={key} approval={approval} onDecision={decide} />
  })
}

function Questions({ page, sessionId, approval }: OfSession & { approval: ApprovalRequest }) {
  const { typedAnswers, workbench } = page
  const { id: approvalId, questions = [], decisions } = approval
  const target = { sessionId, approvalId }
  // The selector asks the store for the answers to this one approval and ignores the state it's
  // given.
  const answers = useStore(typedAnswers, () => typedAnswers.answersOf(target))
  const busy = useStore(workbench, state => state.busy)

  // The form counts its questions by index, but answers are stored by question id, so `values` and
  // `onChange` translate between the two. A question without an answer shows an empty field.
  // Decisions other than `answer` become extra buttons, labelled with their raw name if they have
  // no label.
  return (
    <section aria-label="智能体提问" data-pending-approval={approvalId}>
      <HitlQuestionForm
        id={String(approvalId)}
        questions={questions.map(({ question, options, isSecret }) => ({
          title: question,
          options: options?.map(({ label }) => label),
          descriptions: options?.map(({ description }) => description),
          secret: isSecret,
        }))}
        values={questions.map(({ id }) => answers[id] ?? '')}
        disabled={busy}
        onChange={(index: number, text: string) => typedAnswers.type(target, questions[index]?.id ?? '', text)}
        onSubmit={() => typedAnswers.decide(target, 'answer')}
        secondaryActions={decisions
          .filter(decision => decision !== 'answer')
          .map(decision => (
            <Button key={decision} disabled={busy} onClick={() => typedAnswers.decide(target, decision)}>
              {decisionLabels[decision] ?? decision}
            </Button>
          ))}
      />
    </section>
  )
}
