/** For what also appears by itself, as when the agent shows a picture, and mustn't take a message's keys then. */
export function focusUnlessWriting(element: HTMLElement | null): void {
  if (!document.activeElement?.matches('textarea, [contenteditable]')) element?.focus({ preventScroll: true })
}
