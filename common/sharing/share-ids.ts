import { matches } from '../../lib/pure/records.ts'

type IdPrefix =
  | 'artifact'
  | 'delivery'
  | 'direct_message'
  | 'direct_thread'
  | 'entry'
  | 'forward_batch'
  | 'friendship'
  | 'group'
  | 'library_copy'
  | 'message'
  | 'snapshot'

export const isHex32 = (value: unknown): value is string => matches(value, /^[a-f0-9]{32}$/)

export const isSha256 = (value: unknown): value is string => matches(value, /^[a-f0-9]{64}$/)

/** The collaboration service's ids end up in request paths, so their form is checked before any use. */
export const isServiceId = (prefix: IdPrefix, value: unknown): value is string =>
  typeof value === 'string' && value.startsWith(`${prefix}_`) && isHex32(value.slice(prefix.length + 1))

/** Of a draft, a copy task or a preparation. */
export const isShareId = (value: unknown): value is string =>
  matches(value, /^[a-f0-9]{8}(-[a-f0-9]{4}){3}-[a-f0-9]{12}$/)

/** The indexes that lead to a record inside a record, such as `0_12`. */
export const isNestedPath = (value: unknown): value is string => matches(value, /^[1-9]?\d(_[1-9]?\d){0,4}$/)
