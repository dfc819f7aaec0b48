export const utf8Size = (text: string): number => new TextEncoder().encode(text).length

export const jsonSize = (value: unknown): number => utf8Size(JSON.stringify(value))

/** For names: it measures again after each character that it drops. */
export function cutToUtf8Size(text: string, maxBytes: number): string {
  const characters = [...text].slice(0, maxBytes)
  while (utf8Size(characters.join('')) > maxBytes) characters.pop()
  return characters.join('')
}
