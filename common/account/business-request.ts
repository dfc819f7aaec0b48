export const businessMethods = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'] as const
export type BusinessMethod = (typeof businessMethods)[number]

export type BusinessFormPart =
  | { name: string; value: string; bytes?: undefined }
  | { name: string; bytes: Uint8Array; filename?: string; type?: string }

/** For the diagnostics only: it changes nothing about the request. */
interface BusinessRequestContext {
  retryCount: number
  visible: boolean
  online: boolean
}

/** One call to the maker's services, made with a token that the caller never sees. */
export interface BusinessRequest {
  method: BusinessMethod
  /** With or without a leading `/api`, and with its query. */
  path: string
  /** The account revision under which the user acted. */
  revision?: number
  /** Sent as `Idempotency-Key`: a repeat with the same key is the same operation. */
  key?: string
  ifNoneMatch?: string
  /** Of `binary`, `form` and `body`, the first that is given is sent. */
  binary?: Uint8Array
  form?: BusinessFormPart[]
  body?: unknown
  requestId?: string
  /** For GET only. */
  timeoutMs?: number
  context?: BusinessRequestContext
}

/** The service's answer, whatever its status. */
export interface BusinessReply {
  status: number
  contentType: string
  bytes: Uint8Array
  requestId: string
  etag?: string
  retryAfterMs?: number
  serviceRequestId?: string
}

export interface CancelBusinessRequest {
  requestId: string
  revision?: number
}
