/*
 * Recognizes requests for activity points, activity rewards and referrals. Both exported checks
 * answer in three ways: false when the path isn't theirs, true when the request fits, and an error
 * when the path is theirs but the rest doesn't fit. Reads are judged by path and query, writes by
 * pairs of a path and a body schema.
 */
import * as v from 'valibot'
import { invalidInput } from '../../../common/errors/index.ts'
import { pattern } from './path-patterns.ts'
import { isPageQuery, type RequestParts, textMatching } from './request-parts.ts'

const points = '/v1/activity-points'
const rewards = '/v1/activity-rewards'
const either = `(${points}|${rewards})`

const lists = pattern(`${points}/(ledger|orders|invitations)`, `${rewards}/(orders|claims)`)
const singleReads = pattern(`${either}/me`, `${either}/redemptions/{uuid}`, `${rewards}/claims/{uuid}`)

const uuid = textMatching(pattern('{uuid}'))
const previewToken = v.pipe(v.string(), v.minLength(1), v.maxLength(5000))
/**
 * The pattern asks for one character that isn't white space, so a code of blanks fails although
 * its length fits.
 */
const activityCode = v.pipe(v.string(), v.maxLength(40), v.regex(/\S/))
const confirmation = { operation_id: uuid, preview_token: previewToken }

/**
 * Strict objects refuse unknown fields: a preview that also brings a `preview_token` doesn't fit.
 */
const writes: [path: RegExp, body: v.GenericSchema][] = [
  [pattern(`${either}/redemptions/preview`), v.strictObject({ item_id: uuid })],
  [pattern(`${either}/redemptions`), v.strictObject({ item_id: uuid, ...confirmation })],
  [pattern(`${rewards}/codes/preview`), v.strictObject({ code: activityCode })],
  [pattern(`${rewards}/claims`), v.strictObject(confirmation)],
]

export function isRewardsRequest(request: RequestParts): boolean {
  if (!request.bare.startsWith(points) && !request.bare.startsWith(rewards)) return false
  if (request.form !== undefined || request.key !== undefined || !(isRead(request) || isWrite(request))) {
    throw invalidInput('无效的积分请求。')
  }
  return true
}

export function isReferralRequest(request: RequestParts): boolean {
  const { method, bare, query, body, form, key } = request
  if (bare !== '/v1/referrals/me' && bare !== '/v1/referrals/code') return false
  // `/me` is a read in pages of at most 30, and `/code` a POST without a query.
  const fits = bare.endsWith('/me') ? method === 'GET' && isPageQuery(request, 30) : method === 'POST' && !query
  if (!fits || body !== undefined || form !== undefined || key !== undefined) throw invalidInput('无效的邀请请求。')
  return true
}

function isRead(request: RequestParts): boolean {
  const { method, bare, query, body } = request
  if (method !== 'GET' || body !== undefined) return false
  // Even a lone question mark counts as a query, since `partsOf` then sets one: it spoils a single
  // read but not a list.
  return lists.test(bare) ? isPageQuery(request, 50) : singleReads.test(bare) && !query
}

function isWrite({ method, bare, query, body }: RequestParts): boolean {
  return method === 'POST' && !query && writes.some(([path, schema]) => path.test(bare) && v.is(schema, body))
}
