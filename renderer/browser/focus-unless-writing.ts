/** For what also appears by itself, as when a website asks something, and mustn't take a message's keys then. */
export function focusUnlessWriting(field: HTMLInputElement | null): void {
  if (!document.activeElement?.matches('textarea, [contenteditable]')) field?.focus({ preventScroll: true })
}
