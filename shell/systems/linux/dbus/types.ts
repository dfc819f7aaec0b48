/** A value that carries its own signature. */
export class Variant {
  constructor(
    readonly signature: string,
    readonly value: unknown,
  ) {}
}

const alignments: Record<string, number> = { y: 1, g: 1, v: 1, n: 2, q: 2, x: 8, t: 8, d: 8, '(': 8, '{': 8 }

/**
 * Only the first character counts. The fallback of 4 covers `b`, `i`, `u`, `s`, `o` and arrays,
 * which begin with a length of that size.
 */
export const alignmentOf = (type: string): number => alignments[type.charAt(0)] ?? 4

/** `sa{sv}(ii)` gives `s`, `a{sv}` and `(ii)`. */
export function splitSignature(signature: string): string[] {
  const types: string[] = []
  let type = ''
  let depth = 0
  for (const code of signature) {
    type += code
    if ('({'.includes(code)) depth++
    if (')}'.includes(code)) depth--
    // An `a` is no type by itself and waits for its item: `aas` stays one piece.
    if (depth > 0 || code === 'a') continue
    types.push(type)
    type = ''
  }
  return types
}
