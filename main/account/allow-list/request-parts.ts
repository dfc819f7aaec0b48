import * as v from 'valibot'
import type { BusinessRequest } from '../../../common/account/index.ts'
import { withoutQuery } from './path-patterns.ts'

/** A request with its service path taken apart. It comes from the window, so no field is sure to be of its type. */
export interface RequestParts extends BusinessRequest {
  bare: string
  /** Absent when the path has no question mark. */
  query?: URLSearchParams
}

export function partsOf(request: BusinessRequest): RequestParts {
  const bare = withoutQuery(request.path)
  const query = request.path.slice(bare.length)
  return { ...request, bare, query: query ? new URLSearchParams(query) : undefined }
}

export function isPlainRead({ method, body, form }: BusinessRequest): boolean {
  return method === 'GET' && body === undefined && form === undefined
}

/** In characters of its JSON text, and 0 when there is none. */
export function bodyLength(body: unknown): number {
  return JSON.stringify(body)?.length ?? 0
}

export function hasBodyWithin(body: unknown, limit: number): boolean {
  return Boolean(body) && bodyLength(body) <= limit
}

export function everyParameter({ query }: RequestParts, accepts: (name: string, value: string) => boolean): boolean {
  return [...(query ?? [])].every(([name, value]) => accepts(name, value))
}

/** Whether the query holds nothing but one `offset` and one `limit`, both optional. */
export function isPageQuery(parts: RequestParts, largestLimit: number): boolean {
  return everyParameter(parts, (name, value) => {
    if (parts.query?.getAll(name).length !== 1 || !/^(?:0|[1-9][0-9]{0,6})$/.test(value)) return false
    return name === 'offset' || (name === 'limit' && Number(value) >= 1 && Number(value) <= largestLimit)
  })
}

/** Whether a form has each of the named parts once, in any order, and no other. */
export function isFormOf(form: unknown, parts: Record<string, v.GenericSchema>): boolean {
  if (!Array.isArray(form) || form.length !== Object.keys(parts).length) return false
  return Object.entries(parts).every(([name, schema]) => form.some(part => part?.name === name && v.is(schema, part)))
}

export function textMatching(form: RegExp) {
  return v.pipe(v.string(), v.regex(form))
}

export function textPart(form: RegExp) {
  return v.object({ value: textMatching(form), bytes: v.optional(v.undefined()) })
}

export function fileBytes(limitBytes: number) {
  return v.custom<Uint8Array>(bytes => bytes instanceof Uint8Array && bytes.length > 0 && bytes.length <= limitBytes)
}

export function distinctList(item: v.GenericSchema<string>, least: number, most: number) {
  return v.pipe(
    v.array(item),
    v.minLength(least),
    v.maxLength(most),
    v.check(items => new Set(items).size === items.length),
  )
}
