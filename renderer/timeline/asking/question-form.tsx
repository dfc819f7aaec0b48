/*
 * Pages through a list of questions, one QuestionFields at a time, with a counter, a progress bar
 * and navigation. The answers belong to the parent: an edit goes out with its question's position,
 * and only the wanted page is kept here. Enter and the form's submit event both end in `advance`,
 * which moves to the next question and calls `onSubmit` only on the last one, once every answer is
 * filled.
 */
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { Button, Icon, InlineError, isEnter } from '../../ui/index.ts'
import { type FormQuestion, QuestionFields } from './question-fields.tsx'
import './asking.css'

interface HitlQuestionFormProps {
  id: string
  questions: FormQuestion[]
  /** One answer for each question. One that equals an option chooses it. */
  values: string[]
  disabled?: boolean
  /** It shows what was answered. */
  readOnly?: boolean
  submitLabel?: string
  /**
   * Takes the place of the count of filled answers in the footer.
   */
  status?: string
  /** `off` keeps a countdown from being read out every second. */
  statusLive?: 'polite' | 'off'
  secondaryActions?: ReactNode
  /** They take the place of the submit button. */
  extraActions?: ReactNode
  onChange: (position: number, text: string) => void
  onBlur?: () => void
  onSubmit: () => void
}

/** Asks one question at a time. */
export function HitlQuestionForm(props: HitlQuestionFormProps) {
  const { questions, values, disabled = false, readOnly = false } = props
  const form = useRef<HTMLFormElement>(null)
  const [wanted, setWanted] = useState(0)
  // The list may have become shorter than the page wanted: 4 with three questions gives 2. An
  // empty list gives -1, which finds no question and leads to the error below.
  const position = Math.min(wanted, questions.length - 1)
  const question = questions[position]
  if (!question) return <InlineError>提问格式无法显示，请在输入框中继续沟通。</InlineError>

  const isLast = position === questions.length - 1
  // Blank and missing answers don't count: "a" and " " for two questions give 1, which keeps the
  // form from being submitted.
  const filled = questions.filter((_, index) => values[index]?.trim()).length
  const isComplete = filled === questions.length

  function moveTo(next: number) {
    // The new question has to be in the document before its legend is looked up. QuestionFields is
    // keyed by position and mounted anew, so without the flush the focus would go to the old
    // legend and be lost with it.
    flushSync(() => setWanted(next))
    form.current?.querySelector('legend')?.focus({ preventScroll: true })
  }

  function advance() {
    // Holds for submitting and for moving on by Enter. The navigation buttons call `moveTo`
    // directly, so one can still page through a disabled or read-only form.
    if (disabled || readOnly) return
    if (!isLast) moveTo(position + 1)
    else if (isComplete) props.onSubmit()
  }

  function onKeyDown(event: KeyboardEvent) {
    const target = event.target as Element
    // Enter on a button or link keeps its own effect, and an event whose default is prevented was
    // already handled by the field, as with Ctrl+Enter in a text area.
    if (event.key !== 'Enter' || event.defaultPrevented || target.closest('button, a')) return
    // Shift+Enter in a text area doesn't advance and keeps its default, the line break.
    const advances = isEnter(event) && !(event.shiftKey && target.matches('textarea'))
    // In a single line the browser would submit, also for the Enter that confirms an input method's candidate.
    if (advances || !target.matches('textarea')) event.preventDefault()
    if (advances) advance()
  }

  return (
    <form
      ref={form}
      className="vrd-question-card"
      data-read-only={readOnly}
      onKeyDown={onKeyDown}
      onSubmit={event => {
        // The browser would otherwise send the form itself and leave the page.
        event.preventDefault()
        advance()
      }}
    >
      <header className="vrd-box-head">
        <Icon name={readOnly ? 'CircleCheck' : 'MessageCircle'} tone={readOnly ? 'success' : 'warning'} />
        <b>{readOnly ? '答复记录' : '需要你的答复'}</b>
        <small aria-live="polite">{`${position + 1} / ${questions.length}`}</small>
      </header>
      <progress aria-label="问题进度" max={questions.length} value={position + 1} />
      <QuestionFields
        key={position}
        name={`${props.id}:${position}`}
        question={question}
        value={values[position] ?? ''}
        disabled={disabled}
        readOnly={readOnly}
        onChange={text => props.onChange(position, text)}
        onBlur={props.onBlur}
      />
      <footer>
        <small role="status" aria-live={props.statusLive ?? 'polite'}>
          {props.status ?? (readOnly ? '已答复' : `${filled} / ${questions.length} 已填写`)}
        </small>
        <fieldset aria-label="问题导航">
          {props.secondaryActions}
          <Button disabled={position === 0} onClick={() => moveTo(position - 1)}>
            <Icon name="ArrowLeft" size={14} />
            上一题
          </Button>
          {!isLast && (
            <Button onClick={() => moveTo(position + 1)}>
              下一题
              <Icon name="ArrowRight" size={14} />
            </Button>
          )}
          {isLast && !readOnly && !props.extraActions && (
            <Button type="submit" variant="primary" disabled={disabled || !isComplete}>
              <Icon name="Check" size={14} />
              {props.submitLabel ?? '提交答复'}
            </Button>
          )}
          {props.extraActions}
        </fieldset>
      </footer>
    </form>
  )
}
