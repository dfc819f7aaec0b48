/*
 * Holds the rules for answer feedback at two levels. Both callers may do the open reads and attach
 * a picture; reading an operation and writing are left to the unrestricted caller. A request under
 * the prefix is either accepted or refused by an error, while one elsewhere gives false, so the
 * window's other rules can take it.
 */
import * as v from 'valibot'
import type { BusinessRequest } from '../../../common/account/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { hasRoute, pattern, type Routes } from './path-patterns.ts'
import { bodyLength, fileBytes, isFormOf, isPlainRead, textPart } from './request-parts.ts'

const prefix = '/v1/answer-feedback/'
const unsupported = '不支持的回答反馈操作。'
/**
 * These are tested against the path after the prefix with its query still attached, so
 * capabilities?a does not match.
 */
const openReads = pattern('capabilities', 'attachments/{hex32}/content')
const operationRead = pattern('operations/[\\w-]{1,160}')
const writes: Routes = { POST: pattern('states/query', 'submissions'), PUT: pattern('reaction') }

const attachmentParts = {
  file: v.object({
    bytes: fileBytes(10 * MiB),
    type: v.picklist(['image/png', 'image/jpeg', 'image/webp']),
    filename: v.string(),
  }),
  upload_id: textPart(/^[\w-]{1,160}$/),
}

/** The window gets the restricted form: it may read and attach pictures, but only the feedback service submits. */
export function isAnswerFeedbackRequest(request: BusinessRequest, restricted: boolean): boolean {
  // Only the start is compared. /v1/answer-feedback/../../auth/me therefore counts as feedback,
  // fits no route and is refused here.
  if (typeof request.path !== 'string' || !request.path.startsWith(prefix)) return false
  const route = request.path.slice(prefix.length)
  if (request.binary !== undefined) throw invalidInput(unsupported)
  if (isPlainRead(request) && openReads.test(route)) return true
  // A post to attachments with a body skips this branch and ends as unsupported, since the writes
  // do not list that route.
  if (request.method === 'POST' && route === 'attachments' && request.body === undefined) {
    if (!isFormOf(request.form, attachmentParts)) throw invalidInput('请选择不超过 10 MiB 的 PNG、JPG 或 WebP 图片。')
    return true
  }
  // The restricted form is refused before the service's routes are even looked at.
  if (restricted || !isServiceRequest(request, route)) throw invalidInput(unsupported)
  return true
}

export function answerFeedbackPath(request: BusinessRequest): string {
  // False means a path outside the prefix, which this caller may not reach at all. That includes
  // one already starting with /api.
  if (!isAnswerFeedbackRequest(request, false)) throw invalidInput(unsupported)
  return `/api${request.path}`
}

function isServiceRequest(request: BusinessRequest, route: string): boolean {
  if (isPlainRead(request)) return operationRead.test(route)
  const { method, body, form } = request
  // A write needs a body of at most 2 MiB and no form.
  return hasRoute(writes, method, route) && form === undefined && body !== undefined && bodyLength(body) <= 2 * MiB
}
