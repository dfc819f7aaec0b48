/** At most `maxLength` UTF-16 units, and never cut inside a character: half of one would be stored and shown as U+FFFD. */
export function cutText(text: string, maxLength: number): string {
  return text.length > maxLength ? text.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, '') : text
}
