/** At most `maxLength` UTF-16 units, and never half a character: that would be stored and shown as U+FFFD. */
export const cutText = (text: string, maxLength: number): string =>
  text.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, '')
