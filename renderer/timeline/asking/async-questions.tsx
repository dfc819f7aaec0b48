/*
 * Renders questions the agent asked without waiting, in a form whose edits, drafts, submission and
 * reconciliation all run through an AsyncAnswerStore. The store reaches the agent's side by way of
 * `onAction`, with an 'asyncAnswer' request for each operation, and the stored record comes back
 * in as the `answer` prop. An answered record switches to a folded, read-only view of the recorded
 * answers; until then the form shows the store's own.
 */
import { useLayoutEffect } from 'react'
import type { DisplayItem } from '../../../common/conversation/index.ts'
import type { AsyncAnswerRecord } from '../../../common/questions/index.ts'
import type { WorkbenchRequestOf } from '../../../common/workbench/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, InlineError } from '../../ui/index.ts'
import { AsyncAnswerStore, isAnswerLocked } from './async-answer-store.ts'
import { HitlQuestionForm } from './question-form.tsx'

interface AsyncQuestionsProps {
  item: DisplayItem
  answer: AsyncAnswerRecord | undefined
  sessionId: string
  disabled?: boolean
  /** Rejects with the words to show. */
  onAction: (request: WorkbenchRequestOf<'asyncAnswer'>) => Promise<unknown>
}

/** Questions that the agent asked without waiting. The answers reach it as a message. */
export function AsyncQuestions({ item, answer, sessionId, disabled = false, onAction }: AsyncQuestionsProps) {
  const { id: itemId, questions = [] } = item
  const store = useOwnedStore(
    () =>
      new AsyncAnswerStore(questions, answer, (operation, answers) =>
        onAction({ kind: 'asyncAnswer', sessionId, itemId, operation, ...(answers && { answers }) }),
      ),
  )
  // `saveDraft` and `submit` check the record that the store holds, so a new one has to be handed
  // over, or they would go by an outdated lock.
  useLayoutEffect(() => store.follow(answer), [store, answer])
  const { answers, working, error, draftError } = useStore(store)
  const isAnswered = answer?.status === 'answered'
  const isUncertain = answer?.status === 'uncertain'
  // The record's lock is added for the form alone, so that it doesn't by itself disable the button
  // that reconciles.
  const cannotAct = disabled || working !== undefined
  // Empty texts fall through: a failed submission or reconciliation comes first, then a failed
  // draft, then the reason kept in the record.
  const errorText = error || draftError || answer?.error

  const form = (
    <HitlQuestionForm
      id={itemId}
      questions={questions}
      values={isAnswered ? answer.answers : answers}
      readOnly={isAnswered}
      disabled={cannotAct || isAnswerLocked(answer)}
      submitLabel={working === 'submit' || answer?.status === 'sending' ? '发送中…' : undefined}
      status={isUncertain ? '发送结果待核对' : undefined}
      extraActions={
        isUncertain && (
          <Button disabled={cannotAct} onClick={() => store.reconcile()}>
            核对发送结果
          </Button>
        )
      }
      onChange={(position, text) => store.answer(position, text)}
      onBlur={() => store.saveDraft()}
      onSubmit={() => store.submit()}
    />
  )
  return (
    <section className="vrd-asked" aria-label="智能体提问" tabIndex={-1} data-async-question={itemId}>
      {isAnswered ? (
        <details className="vrd-disclosure">
          <summary>已答复 · {questions.length} 个问题</summary>
          {form}
        </details>
      ) : (
        form
      )}
      {!isAnswered && errorText && <InlineError>{errorText}</InlineError>}
    </section>
  )
}
