/*
 * Shows one question as radio buttons for its options and a field for a free answer, both of which
 * write the same `value` through `onChange`. The parent owns that value; the state here only tells
 * whether it was typed, which decides if a value equal to an option also appears in the field.
 * When read only, the field gives way to plain text, with a note in place of a secret.
 */
import { type KeyboardEvent, useId, useState } from 'react'
import { Input, isEnter, Label, Textarea } from '../../ui/index.ts'

export interface FormQuestion {
  title: string
  options?: string[]
  /** By the options' positions. */
  descriptions?: string[]
  secret?: boolean
}

interface QuestionFieldsProps {
  name: string
  question: FormQuestion
  value: string
  disabled: boolean
  readOnly: boolean
  onChange: (text: string) => void
  onBlur?: () => void
}

const longestAnswer = 20_000

export function QuestionFields({ name, question, value, disabled, readOnly, onChange, onBlur }: QuestionFieldsProps) {
  const { title, options = [], descriptions, secret } = question
  const fieldId = useId()
  // On the way to "10" the user types "1". If that is an option, it must not vanish from the field.
  const [isTyping, setIsTyping] = useState(false)
  const isOption = options.includes(value)

  // Choosing an option passes false, which empties the field: with the options "1" and "2",
  // choosing "1" leaves it blank, while typing "1" keeps the text and checks the radio button as
  // well.
  function change(text: string, typed: boolean) {
    setIsTyping(typed)
    onChange(text)
  }

  function breakLine(event: KeyboardEvent<HTMLTextAreaElement>) {
    if (!isEnter(event) || !(event.ctrlKey || event.metaKey)) return
    // This also tells the form's own key handler to leave the event alone, so that the line break
    // doesn't move on to the next question.
    event.preventDefault()
    const field = event.currentTarget
    // Replaces the selection and puts the caret behind the break. A change made by script fires no
    // input event and isn't held to `maxLength`, so the next line reports it and cuts the text
    // itself.
    field.setRangeText('\n', field.selectionStart, field.selectionEnd, 'end')
    change(field.value.slice(0, longestAnswer), true)
  }

  const field = {
    id: fieldId,
    'aria-label': `${title} - 自定义答复`,
    value: isOption && !isTyping ? '' : value,
    maxLength: longestAnswer,
    onChange: ({ target }: { target: { value: string } }) => change(target.value, true),
    onBlur,
  }
  return (
    <div className="vrd-question-fields">
      <fieldset disabled={disabled || readOnly}>
        <legend tabIndex={-1}>{title}</legend>
        {options.map((option, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: A model may well offer the same option twice.
          <label key={position} className="vrd-option">
            <input
              type="radio"
              name={name}
              checked={value === option && !(secret && readOnly)}
              onChange={() => change(option, false)}
            />
            <span>
              {option}
              {descriptions?.[position] && <small>{descriptions[position]}</small>}
            </span>
          </label>
        ))}
        {readOnly && (secret || !isOption) && <p className="vrd-free-answer">{secret ? '已填写' : value}</p>}
        {!readOnly && (
          <div className="vrd-free-answer">
            <Label htmlFor={fieldId}>{options.length > 0 ? '自定义答复' : '你的答复'}</Label>
            {secret ? (
              <Input type="password" autoComplete="off" {...field} />
            ) : (
              <Textarea placeholder="填写你的答复…" onKeyDown={breakLine} {...field} />
            )}
          </div>
        )}
      </fieldset>
    </div>
  )
}
