// How a business request is written to the service, and how its answer is read.

import type { BusinessFormPart, BusinessReply, BusinessRequest } from '../../../common/account/index.ts'
import { asErrorCode } from '../../../common/errors/index.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { KiB, MiB } from '../../../lib/pure/sizes.ts'
import { withoutQuery } from '../allow-list/path-patterns.ts'
import { type BodyLimit, isSuccessStatus, parseJsonBytes, type ServiceAnswer } from '../http/service-answer.ts'
import type { ServiceCall } from '../http/service-connection.ts'
import type { RequestOutcome } from './business-request-manager.ts'

export const collaborationAccept = { 'X-VL-Collaboration-Accept': 'composed-message-v2' }

const octetStream = 'application/octet-stream'
/** The window asks for them every five seconds. */
const frequentReads = /^\/api\/cloud-computers\/v1\/(?:catalog|computers(?:\/[^/?]+\/workspace)?)$/
/**
 * The end anchor binds only the first group, so a path ending in /messages matches and one ending
 * in /messages/5/recall doesn't, while forward-batches matches anywhere in the path.
 */
const messageRoutes =
  /\/(messages|composed-messages|files|composition-files|comments|publish|publish-attachment)$|forward-batches/
const serviceRequestIdPattern = /^(?:req_[\w-]{8,124}|virelo_[a-f0-9]{32}|[a-f0-9-]{16,64})$/i
/**
 * Codes that may stand in for the status in an outcome. Others are recorded by status alone, such
 * as HTTP_502.
 */
const diagnosedCodes = /^(?:VIRCONNECT_(?:TIMEOUT|UNAVAILABLE|BUSY)|AVATAR_READ_FAILED|AVATAR_FORMAT_INVALID)$/

export function isAvatarPath(path: string): boolean {
  // The query goes first, so that /x/avatar?size=64 counts as well.
  return withoutQuery(path).endsWith('/avatar')
}

function isCollaborationPath(path: string): boolean {
  return path.startsWith('/v1/collaboration/')
}

/** Whether a write puts something into a conversation. Others recall, revoke or save what is there. */
export function isMessageSending(path: string): boolean {
  return isCollaborationPath(path) && messageRoutes.test(path)
}

/**
 * The collaboration header depends on the request's own path, while sticker packs and frequent
 * reads are recognised by the allowed path, which has the /api prefix. If several bodies are
 * given, binary wins over form, and form over JSON.
 */
export function serviceCallOf(request: BusinessRequest, allowedPath: string): ServiceCall {
  const { method, path, key, ifNoneMatch, binary, form, body } = request
  const headers = {
    'Idempotency-Key': key,
    'If-None-Match': allowedPath === '/api/v1/collaboration/sticker-packs' ? ifNoneMatch : undefined,
    ...(isCollaborationPath(path) && collaborationAccept),
  }
  if (binary) return { method, headers: { ...headers, 'Content-Type': octetStream }, body: binary }
  // No Content-Type is set, because the multipart boundary isn't known until the form is encoded.
  if (form) return { method, headers, body: formDataOf(form) }
  return { method, headers, json: body, isFrequent: method === 'GET' && frequentReads.test(allowedPath) }
}

export function replyLimit({ contentType }: ServiceAnswer): BodyLimit {
  return {
    limitBytes: contentType.includes('json') ? 8 * MiB : 128 * MiB,
    tooLarge: ['BUSINESS_LIMIT', '文件或响应超过桌面端读取限制。'],
  }
}

export function serviceRequestIdOf(answer: ServiceAnswer): string | undefined {
  // The second header is read only when the first is absent. A first header that doesn't fit the
  // pattern gives undefined.
  return acceptedRequestId(answer.header('x-service-request-id') ?? answer.header('x-request-id'))
}

/** What the diagnostics make of a reply. A refusal's body may say more than its status. */
export function outcomeOf(reply: BusinessReply, allowedPath: string): RequestOutcome {
  const { status, contentType, bytes, serviceRequestId } = reply
  if (isSuccessStatus(status)) return { code: 'OK', status, serviceRequestId }
  // A larger or non-JSON refusal isn't parsed and is described by its status.
  const isReadable = contentType.includes('json') && bytes.length <= 64 * KiB
  const { code, request_id } = fieldsOf(isReadable && fieldsOf(parseJsonBytes(bytes)).detail)
  // The code counts only together with a 404 on an avatar path. The same code with status 500
  // becomes HTTP_500, and so is never cached as an empty avatar.
  const isUnsetAvatar = code === 'AVATAR_NOT_SET' && status === 404 && isAvatarPath(allowedPath)
  return {
    code: asErrorCode(isUnsetAvatar || matches(code, diagnosedCodes) ? code : `HTTP_${status}`),
    status,
    serviceRequestId: acceptedRequestId(request_id) ?? serviceRequestId,
  }
}

function acceptedRequestId(id: unknown): string | undefined {
  return matches(id, serviceRequestIdPattern) ? id : undefined
}

function formDataOf(parts: BusinessFormPart[]): FormData {
  const form = new FormData()
  for (const part of parts) {
    // An empty byte array still makes a file part. An empty type falls back to the octet stream,
    // whereas an empty filename is kept and only a missing one becomes blob.
    if (part.bytes === undefined) form.append(part.name, part.value)
    else form.append(part.name, new Blob([part.bytes], { type: part.type || octetStream }), part.filename ?? 'blob')
  }
  return form
}
