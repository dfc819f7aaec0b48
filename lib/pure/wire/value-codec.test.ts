/*
 * Sends values through encoding and decoding and expects them back unchanged, strictly enough that
 * a field holding `undefined` differs from an absent one. Bytes must stay out of the text, and
 * values or texts that the format can't hold must throw.
 */
import { expect, test } from 'vitest'
import { decodeValue, encodeValue } from './value-codec.ts'

test.each<[string, unknown]>([
  ['plain JSON', { text: '中\n"$"', list: [1, null, true], empty: {} }],
  ['undefined alone', undefined],
  ['undefined beside an absent key', { present: undefined, list: [undefined] }],
  ['numbers that JSON lacks', [Number.NaN, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY, -0, 12n]],
  ['bytes at any depth', { files: [{ bytes: Uint8Array.of(0, 255) }, new Uint8Array(0)] }],
  ['collections and dates', new Map<unknown, unknown>([[new Date(5), new Set([undefined, { $: 'bytes', v: 0 }])]])],
  ['objects that look like tags', { $: 'undefined', v: { $: 'object', v: Number.NaN } }],
])('%s comes back as it was', (_name, value) => {
  // Taken before encoding, so that the last check can show that the sender's own value was not
  // changed.
  const before = structuredClone(value)
  expect(decodeValue(encodeValue(value))).toStrictEqual(before)
  expect(value).toStrictEqual(before)
})

test('bytes stay beside the text, uncopied', () => {
  const bytes = new Uint8Array(10_000)
  const { text, parts } = encodeValue({ bytes })
  expect(parts[0]).toBe(bytes)
  expect(text.length).toBeLessThan(100)
})

test('a key named __proto__ stays a key', () => {
  // `JSON.parse` makes this an ordinary key of the object, and restoring the date must not turn it
  // into the prototype.
  const decoded = decodeValue({ text: '{"__proto__":{"$":"date","v":"5"}}', parts: [] })
  expect(Object.getPrototypeOf(decoded)).toBe(Object.prototype)
  expect(Object.keys(decoded as object)).toEqual(['__proto__'])
})

// Plain JSON would leave out the function's key and write the symbol in the list as null, without
// an error.
test.each([[{ call() {} }], [[Symbol()]], [new Float32Array(1)]])('%o is refused, not dropped', value => {
  expect(() => encodeValue(value)).toThrow(TypeError)
})

// An inherited name is no kind of tag, and index 3 lies beyond the empty list of parts.
test.each(['{"$":"constructor"}', '{"$":"bytes","v":3}'])('%s is malformed', text => {
  expect(() => decodeValue({ text, parts: [] })).toThrow('malformed')
})
