/*
 * Defines small valibot schemas that request checks share, and turns a failed check into an
 * HttpRefusal. `checked` parses one part of a request and returns the schema's output, so
 * transformed values such as numbers reach the caller. On failure it throws a 422 whose text
 * `complaints` builds.
 */
import * as v from 'valibot'
import { HttpRefusal } from './http-refusal.ts'

const mostComplaints = 5

export const matching = (pattern: RegExp) => v.pipe(v.string(), v.regex(pattern))
export const textUpTo = (length: number) => v.pipe(v.string(), v.nonEmpty(), v.maxLength(length))
export const uuid = matching(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/)
export const hexId = matching(/^[0-9a-f]{32}$/)
export const platform = v.picklist(['darwin', 'win32', 'linux'])
export const appVersion = matching(/^[\w.+-]{1,64}$/)

export const integerIn = (least: number, most = Number.MAX_SAFE_INTEGER) =>
  v.pipe(v.number(), v.safeInteger(), v.minValue(least), v.maxValue(most))

/** A whole number as a query writes it. */
export const digitsIn = (least: number, most?: number) =>
  v.pipe(matching(/^(0|[1-9]\d*)$/), v.transform(Number), integerIn(least, most))

/**
 * The picklist runs first, so '1' or 'TRUE' is refused instead of becoming false.
 */
export const queryFlag = v.pipe(
  v.picklist(['true', 'false']),
  v.transform(text => text === 'true'),
)

/**
 * The pattern demands a zone, without which Date.parse would assume local time. Date.parse then
 * catches what the pattern lets through, such as month 13.
 */
export const timestamp = v.pipe(
  v.string(),
  v.check(
    text => /^\d{4}-\d\d-\d\dT[\d:.]+(Z|[+-]\d\d:\d\d)$/.test(text) && !Number.isNaN(Date.parse(text)),
    'must be an ISO 8601 time with a zone',
  ),
)

/** Checks one part of a request, and refuses it with a sentence for each thing that is wrong. */
export function checked<Output>(
  part: string,
  schema: v.GenericSchema<unknown, Output>,
  input: unknown,
  code = 'REQUEST_INVALID',
): Output {
  // Stops a pipe at its first issue: 1.5 for `integerIn(2)` breaks two rules but gives one
  // complaint.
  const result = v.safeParse(schema, input, { abortPipeEarly: true })
  if (result.success) return result.output
  throw new HttpRefusal(422, code, complaints(part, result.issues))
}

export function complaints(part: string, issues: v.BaseIssue<unknown>[]): string {
  return issues
    .slice(0, mostComplaints)
    .map(issue => complaintAbout(part, issue))
    .join('; ')
}

// The library's own messages quote the value, which may be a password.
function complaintAbout(part: string, issue: v.BaseIssue<unknown>): string {
  // An issue with the whole part has no dot path, so the part's name then stands alone.
  const place = [part, v.getDotPath(issue)].filter(Boolean).join('.')
  if (issue.type === 'check') return `${place} ${issue.message}`
  if (issue.expected === 'never') return `${place} is not known`
  if (issue.input === undefined) return `${place} is missing`
  // A name of 300 characters under `textUpTo(255)` ends in 'must be of length <=255'.
  return `${place} must be ${issue.type.includes('length') ? 'of length ' : ''}${issue.expected ?? issue.type}`
}
