/**
 * Measures text, or a value's JSON, in UTF-8 bytes: `é` counts 2.
 */
export const utf8Size = (text: string): number => new TextEncoder().encode(text).length

export const jsonSize = (value: unknown): number => utf8Size(JSON.stringify(value))
