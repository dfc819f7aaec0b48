import { json, type ReplyHeaders, type WholeReply } from './reply.ts'

interface RefusalExtras {
  /** Further members of the answer's `detail`. */
  detail?: Record<string, unknown>
  headers?: ReplyHeaders
}

/** An answer that says no. Messages for users are Chinese; those about a malformed request speak to developers. */
export class HttpRefusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
    private readonly extras: RefusalExtras = {},
  ) {
    super(message)
  }

  get detail(): Record<string, unknown> {
    return { code: this.code, message: this.message, ...this.extras.detail }
  }

  toReply(requestId: string): WholeReply {
    return json({ detail: { request_id: requestId, ...this.detail } }, this.status, this.extras.headers)
  }
}
