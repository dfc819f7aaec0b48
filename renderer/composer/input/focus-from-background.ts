import type { MouseEvent } from 'react'

/** The whole box looks like one field, so a press beside its controls belongs to the text. */
export function focusFromBackground(event: MouseEvent, field: HTMLTextAreaElement | null): void {
  if (!field || field.disabled || event.button !== 0 || event.target !== event.currentTarget) return
  event.preventDefault()
  field.focus({ preventScroll: true })
}
