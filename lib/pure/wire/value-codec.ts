/*
 * Turns a value into JSON text plus a list of byte arrays, and back. Encoding walks the value,
 * puts tags in place of what JSON can't hold and collects the bytes in one list that the whole
 * walk shares. Decoding parses the text and walks it again only if a tag may be in it. Text and
 * parts belong together, since a tag for bytes holds no more than an index into that list.
 */
import { isRecord } from '../records.ts'

/** A value as JSON text, with its bytes kept beside it so that they are never copied into text. */
export interface EncodedValue {
  text: string
  /**
   * The value's own arrays, in the order in which the walk met them.
   */
  parts: Uint8Array[]
}

/** What JSON can't say stands as `{ $: kind, v: content }`. */
const tag = (kind: string, content?: unknown) => ({ $: kind, v: content })

/** Keeps `undefined`, every number, big integers, dates, maps, sets and `Uint8Array`s. Throws on what has no copy. */
export function encodeValue(value: unknown): EncodedValue {
  const parts: Uint8Array[] = []
  return { text: JSON.stringify(toJson(value, parts)), parts }
}

export function decodeValue({ text, parts }: EncodedValue): unknown {
  const json: unknown = JSON.parse(text)
  // JSON escapes quotes inside strings, so these characters occur only where an object begins with
  // the key `$`. Without them there is nothing to restore, and the walk is spared.
  return text.includes('{"$":') ? fromJson(json, parts) : json
}

function toJson(value: unknown, parts: Uint8Array[]): unknown {
  switch (typeof value) {
    case 'undefined':
      return tag('undefined')
    case 'number':
      // Comes before the finite check, which -0 would pass, and JSON would then write it as 0.
      if (Object.is(value, -0)) return tag('number', '-0')
      return Number.isFinite(value) ? value : tag('number', String(value))
    case 'bigint':
      return tag('bigint', String(value))
    case 'function':
    case 'symbol':
      throw new TypeError(`A ${typeof value} can't be sent`)
    case 'object':
      // `typeof null` is 'object' as well; null passes through as it is.
      return value && objectToJson(value, parts)
    default:
      return value
  }
}

function objectToJson(value: object, parts: Uint8Array[]): unknown {
  // `push` returns the new length, so the first array gets index 0. This must precede the next
  // check, which would refuse a `Uint8Array` too.
  if (value instanceof Uint8Array) return tag('bytes', parts.push(value) - 1)
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) throw new TypeError('Send bytes as a Uint8Array')
  // As text, an invalid date's NaN survives and gives an invalid date again; as a number JSON
  // would make it null.
  if (value instanceof Date) return tag('date', String(value.getTime()))
  // The entries become a list of pairs, so keys are converted just like values.
  if (value instanceof Map) return tag('map', toJson([...value], parts))
  if (value instanceof Set) return tag('set', toJson([...value], parts))

  // Most objects need no change, and copying them all would double the time.
  const fields = value as Record<string, unknown>
  let copy: Record<string, unknown> | undefined
  for (const key of Array.isArray(value) ? value.keys() : Object.keys(value)) {
    const json = toJson(fields[key], parts)
    // An unchanged field comes back as the same object, so copies are made only along the path to
    // a change.
    if (json === fields[key]) continue
    copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string, unknown>
    copy[key] = json
  }
  // An object with a `$` of its own is wrapped, else decoding would take it for a tag.
  return Object.hasOwn(value, '$') ? tag('object', copy ?? value) : (copy ?? value)
}

function fromJson(json: unknown, parts: Uint8Array[]): unknown {
  if (!isRecord(json) || !Object.hasOwn(json, '$')) return restoreFields(json, parts)
  switch (json.$) {
    case 'undefined':
      return undefined
    case 'number':
      return Number(json.v)
    case 'bigint':
      return BigInt(String(json.v))
    case 'date':
      return new Date(Number(json.v))
    case 'map':
      return new Map(fromJson(json.v, parts) as [unknown, unknown][])
    case 'set':
      return new Set(fromJson(json.v, parts) as unknown[])
    case 'object':
      // Restores only the fields inside: `fromJson` would read the sender's own `$` as a tag.
      return restoreFields(json.v, parts)
    case 'bytes':
      return parts[Number(json.v)] ?? malformed()
    default:
      return malformed()
  }
}

function restoreFields(json: unknown, parts: Uint8Array[]): unknown {
  if (typeof json !== 'object' || json === null) return json
  const fields = json as Record<string, unknown>
  for (const key of Array.isArray(json) ? json.keys() : Object.keys(json)) {
    // The tree was just parsed and has no other owner, so it is changed in place. A key
    // `__proto__` exists there already, so assigning to it replaces its value and not the
    // prototype.
    if (typeof fields[key] === 'object') fields[key] = fromJson(fields[key], parts)
  }
  return json
}

function malformed(): never {
  throw new TypeError('The encoded value is malformed')
}
