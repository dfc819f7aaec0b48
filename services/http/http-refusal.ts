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

/** Makes the function that refuses by code, from the table of all codes that a family of routes refuses with. */
export function refusalsOf<Code extends string>(table: Record<Code, [status: number, message: string]>) {
  return (code: Code, own: { message?: string; detail?: Record<string, unknown> } = {}): HttpRefusal => {
    const [status, usualMessage] = table[code]
    return new HttpRefusal(status, code, own.message ?? usualMessage, { detail: own.detail })
  }
}
