import type { BusinessReply } from '../../../common/account/index.ts'
import type { UploadReply } from '../../../common/drive/index.ts'
import { isRecord, parseJson, textOf } from '../../../lib/pure/records.ts'
import { DesktopRequestError } from './request-error.ts'

/** A finished upload answers without the identifiers. */
export type ServiceReply = UploadReply & Partial<BusinessReply>

export function isSuccess({ status }: ServiceReply): boolean {
  return status >= 200 && status <= 299
}

export function replyBlob({ bytes, contentType }: ServiceReply): Blob {
  return new Blob([new Uint8Array(bytes)], { type: contentType })
}

export function decodeReply(reply: ServiceReply): unknown {
  const text = new TextDecoder().decode(reply.bytes)
  const data = reply.contentType.includes('json') ? parseJson(text) : text
  if (data !== undefined) return data
  // A server on the way may refuse in plain words under any header, and a 204 has no body at all.
  if (text === '' || !isSuccess(reply)) return text
  throw new Error('服务返回的内容无法识别，请稍后重试。')
}

/** The service words its refusals as `{ detail: { code, message, request_id } }`, or more briefly. */
export function refusalDetail(data: unknown): Record<string, unknown> {
  return isRecord(data) && isRecord(data.detail) ? data.detail : {}
}

/** With which the service answered. 0 when it gave no answer. */
export function refusalStatus(failure: unknown): number {
  return failure instanceof DesktopRequestError ? (failure.response?.status ?? 0) : 0
}

/** The service's own code, where it refused with one. The failure's `code` is the window's. */
export function refusalCode(failure: unknown): string | undefined {
  const { code } = refusalDetail(failure instanceof DesktopRequestError ? failure.response?.data : undefined)
  return textOf(code)
}

export function serviceRefusal(reply: ServiceReply): DesktopRequestError {
  const { status, retryAfterMs } = reply
  const data = decodeReply(reply)
  const detail = refusalDetail(data)
  const said = isRecord(data) && (detail.message || data.detail || data.message)
  const message = said && typeof said === 'string' ? said : `请求失败（${status}）`
  const quotedId = typeof detail.request_id === 'string' ? detail.request_id : ''
  const requestId = reply.serviceRequestId || reply.requestId || quotedId || undefined
  return new DesktopRequestError(message, `HTTP_${status}`, { status, data }, retryAfterMs, requestId)
}
