/*
 * Renders the message box and sorts out what typing, pasting and dropping mean for it. The text
 * belongs to the parent: each change is reported through `onText` and comes back as `text`. Pasted
 * and dropped files go to `onFiles`, unless `onDrop` takes the drop instead. Plain text that is
 * pasted or dragged into the field is left to the browser, and the handlers step in where its
 * default would be wrong.
 */
import type { ClipboardEvent, DragEvent, KeyboardEvent, ReactNode, RefObject } from 'react'
import { carriesFiles } from '../../base/index.ts'
import { classNames, isEnter } from '../../ui/index.ts'
import { focusFromBackground } from './focus-from-background.ts'
import { pasteRefusal } from './paste-refusal.ts'
import { textBesideFiles } from './pasted-text.ts'
import { useComposedText } from './use-composed-text.ts'
import './composer.css'

interface ComposerInputProps {
  text: string
  onText: (text: string) => void
  onSend: () => void
  onFiles: (files: File[]) => void
  /** In place of handing the dropped files to `onFiles`. */
  onDrop?: (event: DragEvent) => void
  input: RefObject<HTMLTextAreaElement | null>
  /** Stands above the text. */
  children?: ReactNode
  footer?: ReactNode
  placeholder: string
  disabled?: boolean
  maxLength?: number
  /** Only with a `maxLength`. */
  onPasteRefused?: (reason: string) => void
  className?: string
}

/** The box in which a message is written. Enter sends; Ctrl or ⌘ with Enter breaks the line. */
export function ComposerInput(props: ComposerInputProps) {
  const { text, onText, onSend, onFiles, onDrop, input, disabled = false } = props

  // Replaces the selection and puts the cursor behind the new text: with `bc` selected in `abcd`,
  // a line break gives `a`, the break, then `d`. `setRangeText` fires no input event, so the
  // change has to be reported by hand.
  function insert(field: HTMLTextAreaElement, inserted: string) {
    field.setRangeText(inserted, field.selectionStart, field.selectionEnd, 'end')
    onText(field.value)
  }

  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>) {
    if (!isEnter(event)) return
    event.preventDefault()
    // A held Enter sends once, as its repeats are ignored, while held with Ctrl or ⌘ it goes on
    // adding breaks.
    if (event.ctrlKey || event.metaKey) insert(event.currentTarget, '\n')
    else if (!event.repeat) onSend()
  }

  function onPaste(event: ClipboardEvent<HTMLTextAreaElement>) {
    // Checked before anything else, so a refused paste brings in neither its text nor its files.
    const refusal = pasteRefusal(event)
    if (refusal) {
      event.preventDefault()
      props.onPasteRefused?.(refusal)
      return
    }
    const files = [...event.clipboardData.files]
    // A paste without files is left to the browser.
    if (disabled || files.length === 0) return
    event.preventDefault()
    // Cancelling the paste for the sake of the files also cancels its text, so whatever text is
    // wanted has to be inserted here.
    const pasted = textBesideFiles(
      event.clipboardData.getData('text/plain'),
      files.map(({ name }) => name),
    )
    if (pasted) insert(event.currentTarget, pasted)
    onFiles(files)
  }

  /** The browser itself puts a dragged text into the field, or moves it there, unless either event is handled. */
  function isTextForField({ dataTransfer, target }: DragEvent): boolean {
    const isText = dataTransfer.types.includes('text/plain') && !carriesFiles(dataTransfer)
    return isText && target === input.current && !disabled
  }

  function takeDrop(event: DragEvent) {
    if (isTextForField(event)) return
    // Cancelled even when the box is disabled, because the browser could otherwise open a dropped
    // file in place of the page.
    event.preventDefault()
    if (disabled) return
    if (onDrop) onDrop(event)
    else onFiles([...event.dataTransfer.files])
  }

  return (
    <form
      className={classNames('vrd-agent-composer', props.className)}
      onSubmit={event => {
        // The browser would otherwise submit the form itself and load a page.
        event.preventDefault()
        onSend()
      }}
      onMouseDown={event => focusFromBackground(event, input.current)}
      onDragOver={event => !isTextForField(event) && event.preventDefault()}
      onDrop={takeDrop}
    >
      {props.children}
      <textarea
        ref={input}
        aria-label="会话输入"
        placeholder={props.placeholder}
        disabled={disabled}
        maxLength={props.maxLength}
        {...useComposedText(text, onText)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
      />
      {props.footer && <footer>{props.footer}</footer>}
    </form>
  )
}
