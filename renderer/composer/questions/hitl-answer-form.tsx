/*
 * Renders a question's record as a form and ties it to an `AnswerStore`, which holds the typed
 * answers, the errors and the clock. New records flow from the props into the store, while edits,
 * submissions and heartbeats leave through `onAction`. Input from a person inside the form is
 * reported as an interaction, which ends the countdown. Once the question is settled, the same
 * form is read-only inside a disclosure.
 */
import { type FocusEvent, type SyntheticEvent, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { type HitlQuestion, type HitlQuestionRecord, isHitlSettled } from '../../../common/questions/index.ts'
import type { WorkbenchRequest } from '../../../common/workbench/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { HitlQuestionForm } from '../../timeline/index.ts'
import { Button, InlineError } from '../../ui/index.ts'
import { answerStatusText, countdownText } from './answer-status.ts'
import { AnswerStore, isAnswerable } from './answer-store.ts'

interface HitlAnswerFormProps {
  record: HitlQuestionRecord | undefined
  sessionId: string
  /** Rejects with the words to show. */
  onAction: (request: Extract<WorkbenchRequest, { kind: 'hitl' }>) => Promise<unknown>
  disabled?: boolean
}

/** A question that the agent waits on, at its place in the conversation. */
export function HitlAnswerForm({ record, ...props }: HitlAnswerFormProps) {
  if (!record)
    return (
      <p className="vrd-status-line" role="status">
        提问记录暂不可用。
      </p>
    )
  // The key gives each question of each session its own store. Without it the next question would
  // go on with the former one's submission id.
  return <AnswerForm key={`${props.sessionId}:${record.key}`} record={record} {...props} />
}

function AnswerForm({
  record,
  sessionId,
  onAction,
  disabled = false,
}: HitlAnswerFormProps & { record: HitlQuestionRecord }) {
  const store = useOwnedStore(() => new AnswerStore(record, action => onAction({ kind: 'hitl', sessionId, action })))
  // A layout effect runs before the browser paints, so the store has caught up with the new record
  // before anybody sees it.
  useLayoutEffect(() => store.follow(record), [store, record])
  const { answers, errors, now, interacted } = useStore(store)
  const interactions = useInteractions(() => !disabled && store.interact())
  const { key, status, input } = record
  const settled = isHitlSettled(record)
  // `interacted` is never reset in the store, and a failed heartbeat sets it too. From then on the
  // plain status replaces the countdown, even if the record still says `waiting_timed`.
  const isCountingDown = status === 'waiting_timed' && !interacted
  // A failed submission matters more than a failed draft, and both come before the error stored in
  // the record.
  const error = errors.submit || errors.draft || record.error

  const form = (
    <HitlQuestionForm
      id={key}
      questions={input.questions.map(stepOf)}
      values={answers}
      readOnly={settled}
      disabled={disabled || !isAnswerable(record)}
      status={isCountingDown ? countdownText(record, now) : answerStatusText(record)}
      statusLive={isCountingDown ? 'off' : 'polite'}
      extraActions={
        status === 'uncertain' ? <Button onClick={() => store.reconcile()}>核对答复结果</Button> : undefined
      }
      onChange={(index, value) => store.answer(index, value)}
      onSubmit={() => store.submit()}
    />
  )
  // The negative `tabIndex` lets a script focus the block without adding a tab stop. The capture
  // handlers sit on this wrapper, so they notice input in any control of the form, even if that
  // control stops the event.
  return (
    <div
      className="vrd-asked"
      tabIndex={-1}
      data-user-message-id={settled ? `hitl:${key}` : undefined}
      {...interactions}
    >
      {settled ? (
        <details className="vrd-disclosure">
          <summary>
            {status === 'answered' ? '已答复' : '提问已结束，未提交答案'} · {input.questions.length} 个问题
          </summary>
          {form}
        </details>
      ) : (
        <>
          {form}
          {error && <InlineError>{error}</InlineError>}
          {errors.notify && isAnswerable(record) && (
            <p className="vrd-status-line" role="status">
              连接通知未完成，等待手动答复。
            </p>
          )}
        </>
      )}
    </div>
  )
}

function stepOf({ title, secret, options, recommendedOptionId }: HitlQuestion) {
  // Must keep the order and length of the labels, as the two are matched by position. Options a
  // and b with b recommended give ['', '推荐'].
  const descriptions = options.map(({ id }) => (id === recommendedOptionId ? '推荐' : ''))
  return { title, secret, options: options.map(({ label }) => label), descriptions }
}

/** Only what a person does counts. The page itself moves the focus to a new question, and that must not stop its clock. */
function useInteractions(onInteraction: () => unknown) {
  // True only if the latest key or pointer press was a real Tab; any other press clears it again.
  const cameByTab = useRef(false)
  const watch = useEffectEvent((event: Event) => {
    cameByTab.current = event.isTrusted && event instanceof KeyboardEvent && event.key === 'Tab'
  })
  useEffect(() => {
    const listening = new AbortController()
    // Capturing on the document sees the key before any handler below can stop it. The browser
    // moves the focus after `keydown`, so the flag is set by the time the focus event asks for it.
    for (const name of ['keydown', 'pointerdown'])
      document.addEventListener(name, watch, { capture: true, signal: listening.signal })
    // One abort removes both listeners.
    return () => listening.abort()
  }, [])

  // `isTrusted` is false for events that a script dispatches, so those don't count as a person's
  // input.
  const count = (event: SyntheticEvent) => event.isTrusted && onInteraction()
  return {
    onPointerDownCapture: count,
    onKeyDownCapture: count,
    onCompositionStartCapture: count,
    onPasteCapture: count,
    onFocusCapture: ({ target }: FocusEvent) => {
      if (cameByTab.current && target.matches(':focus-visible')) onInteraction()
    },
  }
}
