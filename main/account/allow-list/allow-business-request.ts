/*
 * Decides which requests of the window may go out with the user's token. The method and path are
 * checked first, then one leading /api is taken off and the rest is split into parts. A group with
 * full rules of its own may settle the request alone; otherwise the path must belong to a known
 * family and the key, form and body must keep their limits. Every refusal is thrown as invalid
 * input, and an accepted path is returned with /api in front.
 */
import { type BusinessRequest, businessMethods } from '../../../common/account/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { fieldsOf, isTextBetween, matches } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { isAccountOperation } from './account-operations.ts'
import { isAnswerFeedbackRequest } from './answer-feedback.ts'
import { isCloudComputerRequest } from './cloud-computers.ts'
import { isInPathFamily } from './path-families.ts'
import { pattern, under } from './path-patterns.ts'
import { isPlanRequest } from './plans.ts'
import { bodyLength, hasBodyWithin, isPlainRead, partsOf, type RequestParts } from './request-parts.ts'
import { isReferralRequest, isRewardsRequest } from './rewards.ts'

const webTools = pattern('/model/v1/tools/(search|fetch)')
const forwardingSegment = /\/(?:forward-source|forward-batches|direct-forward-batches|snapshot)(?:\/|$)/
const sharingSegment = /\/(?:shares|share|send-to-agent)(?:\/|$)/
const receivedShare = under(
  '/v1/collaboration/shares/delivery_{hex32}/{nest}',
  'content',
  'publication',
  'images/artifact_{hex32}',
)

/**
 * Decides whether a request may be sent with the user's token, and returns the path to send.
 * The order of the rules decides which refusal the user reads.
 */
export function allowBusinessRequest(request: BusinessRequest): string {
  checkOutline(request)
  // The lookahead leaves the slash in place and spares /apiv1. One prefix goes at most:
  // /api/api/v1/drive/usage becomes /api/v1/drive/usage, which no family takes.
  const path = request.path.replace(/^\/api(?=\/)/, '')
  const parts = partsOf({ ...request, path })
  // A group that does not know the path gives false, and the general checks follow. One that
  // refuses throws, so the request cannot reach a more lenient rule.
  if (!isInGroup(parts)) {
    checkFamily(parts)
    checkPayload(parts)
  }
  return `/api${path}`
}

/** Method and path, which all else goes by. The allow-list and the request manager check the other fields. */
export function checkOutline(request: unknown): asserts request is BusinessRequest {
  const { method, path, binary } = fieldsOf(request)
  if (binary !== undefined) throw invalidInput('此入口不支持原始文件上传。')
  // A second leading slash would make the first segment a host, and a URL parser reads a backslash
  // as a slash and cuts the path at "#". Control characters still pass here and are refused by the
  // later rules.
  const isPath = isTextBetween(path, 1, 6000) && /^\/(?!\/)[^\\#]*$/.test(path)
  if (!isPath || !businessMethods.some(known => known === method)) throw invalidInput('无效的业务请求。')
}

/** Groups have rules of their own down to the fields of the body, and nothing else is asked of them. */
function isInGroup(request: RequestParts): boolean {
  return (
    isWebToolRequest(request) ||
    isAnswerFeedbackRequest(request, true) ||
    isPlanRequest(request) ||
    isCloudComputerRequest(request) ||
    isRewardsRequest(request) ||
    isReferralRequest(request)
  )
}

function isWebToolRequest({ method, path, form, ifNoneMatch, key, body }: RequestParts): boolean {
  // The path still has its query here, so /model/v1/tools/search? does not match and ends as an
  // unsupported path.
  if (!webTools.test(path)) return false
  const isJsonPost = method === 'POST' && form === undefined && ifNoneMatch === undefined
  if (!isJsonPost || !matches(key, /^[a-f0-9]{64}$/) || !hasBodyWithin(body, 16_384)) {
    throw invalidInput('无效的搜索请求。')
  }
  return true
}

function checkFamily(request: RequestParts): void {
  const { bare } = request
  if (forwardingSegment.test(bare)) throw invalidInput('请通过桌面分享入口转发。')
  // A received share has /shares/ in its path, so without this exception the sharing rule below
  // would refuse it.
  const readsReceivedShare = isPlainRead(request) && !request.query && receivedShare.test(bare)
  // With just word characters, slashes and hyphens left, there is no dot segment or escape that
  // could turn the path into another one once it is sent.
  if (/[^\w/-]/.test(bare) || (sharingSegment.test(bare) && !readsReceivedShare)) {
    throw invalidInput('此入口不在桌面版本范围内。')
  }
  if (request.ifNoneMatch !== undefined && !isStickerRevalidation(request)) throw invalidInput('无效的表情缓存标识。')
  // The account check comes before the families because it may throw a more exact message.
  if (!readsReceivedShare && !isAccountOperation(request) && !isInPathFamily(request)) {
    throw invalidInput('不支持的业务接口。')
  }
}

function isStickerRevalidation({ method, bare, ifNoneMatch }: RequestParts): boolean {
  return method === 'GET' && bare === '/v1/collaboration/sticker-packs' && matches(ifNoneMatch, /^"[a-f0-9]{64}"$/)
}

function checkPayload({ key, form, body }: RequestParts): void {
  // The key may hold no line break, so it cannot start another header line.
  if (key !== undefined && !matches(key, /^[\w:-]{1,160}$/)) throw invalidInput('请求身份无效。')
  if (form !== undefined) checkForm(form)
  else if (bodyLength(body) > 4 * MiB) throw invalidInput('请求内容过长。')
}

function checkForm(form: unknown): void {
  if (!Array.isArray(form) || form.length > 100) throw invalidInput('附件无效。')
  let size = 0
  for (const part of form) size += checkedPartSize(part)
  // The limit covers the sum of all parts: 64 parts of 2 MiB just fit, 65 make 130 MiB and fail.
  if (size > 128 * MiB) throw invalidInput('附件超过 128 MiB 限制。')
}

function checkedPartSize(part: unknown): number {
  const { name, value, bytes, filename } = fieldsOf(part)
  if (!isTextBetween(name, 0, 150)) throw invalidInput('附件字段无效。')
  if (bytes !== undefined) {
    // Demanding a real Uint8Array makes the length below that of the data; a plain object such as
    // { length: 1 } could claim any size.
    if (!(bytes instanceof Uint8Array) || typeof filename !== 'string') throw invalidInput('附件无效。')
    return bytes.length
  }
  if (typeof value !== 'string') throw invalidInput('附件字段无效。')
  return value.length
}
