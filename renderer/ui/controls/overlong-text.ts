type TextField = HTMLInputElement | HTMLTextAreaElement

/** Shorter fields hold names and codes, in which the user sees at a glance what was cut. */
const shortestLongText = 1000

/** Why a text can't be added to the field at its caret, if it doesn't fit. */
export function overlongText(field: TextField, added: string): string | undefined {
  const { value, selectionStart, selectionEnd, maxLength } = field
  const replaced = (selectionEnd ?? 0) - (selectionStart ?? 0)
  const length = value.length - replaced + added.replaceAll('\r\n', '\n').length
  if (maxLength < 0 || length <= maxLength) return undefined
  return `最多 ${maxLength} 个字符，加上这段文字会有 ${length} 个，因此没有加入。`
}

/** The browser would cut what is pasted or dropped at the field's `maxlength`, and lose its end without a word. */
export function refuseOverlongText(): () => void {
  function check(event: Event, added: DataTransfer | null) {
    const { target: field } = event
    if (!(field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement)) return
    if (event.defaultPrevented || field.maxLength < shortestLongText) return
    const refusal = overlongText(field, added?.getData('text/plain') ?? '')
    if (!refusal) return
    event.preventDefault()
    tell(field, refusal)
  }
  const onPaste = (event: ClipboardEvent) => check(event, event.clipboardData)
  // At `beforeinput` a dragged text has already gone from the field that it comes from, and would be lost.
  const onDrop = (event: DragEvent) => check(event, event.dataTransfer)

  document.addEventListener('paste', onPaste)
  document.addEventListener('drop', onDrop)
  return () => {
    document.removeEventListener('paste', onPaste)
    document.removeEventListener('drop', onDrop)
  }
}

/** In the browser's own bubble. What the field holds is still valid, so nothing that the user does next is held up. */
function tell(field: TextField, refusal: string): void {
  field.setCustomValidity(refusal)
  field.reportValidity()
  for (const next of ['keydown', 'input', 'blur']) {
    field.addEventListener(next, () => field.setCustomValidity(''), { once: true })
  }
}
