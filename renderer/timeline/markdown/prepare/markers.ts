/** What the prepared text says in place of a picture. The view draws them. */
export const agentMarkdownMarkers = {
  icon: (name: string) => `⟦icon:${name}⟧`,
  digit: (value: string) => `⟦digit:${value}⟧`,
  cite: (id: string) => `⟦cite:${id}⟧`,
}

/** By their value. */
export const circledDigits = '⓪①②③④⑤⑥⑦⑧⑨'

export function convertDigitMarkers(text: string): string {
  return text.replace(/\[\[digit:(\d{1,2})\]\]/g, (_marker, value) => agentMarkdownMarkers.digit(value))
}

/** Also drops a citation at the end that is still being written. */
export function convertCiteMarkers(text: string): string {
  return text
    .replace(
      /\[\[cite:([^[\]]{1,200})\]\]/g,
      (_marker, id: string) => id.trim() && agentMarkdownMarkers.cite(id.trim()),
    )
    .replace(/\[(?:\[(?:cite:[^[\]]*|cite|cit|ci|c)?)?$/, '')
}
