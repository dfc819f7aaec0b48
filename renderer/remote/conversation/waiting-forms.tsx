/*
 * Shows the approvals and questions from the session's snapshot as forms, and sends what the user
 * decides or types through the session store's operate. While the session is busy, the surrounding
 * fieldset disables both kinds at once. Typed answers stay local to each question until they are
 * submitted.
 */
import { useState } from 'react'
import type { ApprovalChoice, ApprovalRequest } from '../../../common/conversation/index.ts'
import type { HitlQuestionRecord } from '../../../common/questions/index.ts'
import { useStore } from '../../base/index.ts'
import { ApprovalCard, HitlQuestionForm } from '../../timeline/index.ts'
import type { CloudSessionStore } from '../session/cloud-session-store.ts'
import type { OfSession } from './cloud-item.tsx'

/** The approvals and questions that the agent waits for. */
export function WaitingForms({ view, open }: OfSession) {
  // The defaults cover a snapshot that hasn't arrived and one without these lists.
  const { approvals = [], questions = [] } = useStore(open.refresh, ({ snapshot }) => ({
    approvals: snapshot?.approvals,
    questions: snapshot?.questions,
  }))
  const busy = useStore(view, ({ conditions }) => conditions.busy)
  if (approvals.length === 0 && questions.length === 0) return null

  const decide = async ({ id }: ApprovalRequest, decision: ApprovalChoice) => {
    // The choice `answer` sends nothing from here.
    if (decision !== 'answer') await view.operate({ kind: 'session.approve', approval_id: id, decision })
  }
  return (
    <fieldset className="vrd-cloud-forms" disabled={busy}>
      {approvals.map(approval => (
        <ApprovalCard key={approval.id} approval={approval} onDecision={decision => decide(approval, decision)} />
      ))}
      {questions.map(record => (
        <Question key={record.key} view={view} record={record} />
      ))}
    </fieldset>
  )
}

function Question({ view, record }: { view: CloudSessionStore; record: HitlQuestionRecord }) {
  const { key, input } = record
  // Undefined until the first edit, so that answers from the record still show through.
  const [typed, setTyped] = useState<string[]>()
  // Filled to one text per question: two questions with the recorded answers ['a'] give ['a', ''].
  // After the first edit the whole array is local, and later changes of the record no longer show.
  const answers = typed ?? input.questions.map((_, index) => record.answers[index] ?? '')
  return (
    <HitlQuestionForm
      id={key}
      questions={input.questions.map(({ title, options, secret }) => ({
        title,
        options: options.map(({ label }) => label),
        secret,
      }))}
      values={answers}
      onChange={(index, text) => setTyped(answers.with(index, text))}
      onSubmit={() => view.operate({ kind: 'session.answer', question_key: key, answers })}
    />
  )
}
