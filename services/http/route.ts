import { type Call, type Caller, checkCall, type Expectation, type RoutedRequest } from './call.ts'
import type { Operations } from './operations.ts'
import { content, type Reply, type WholeReply } from './reply.ts'

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** As in `GET /api/v1/legal/documents/:key`. */
type Address = `${Method} /${string}`

export interface Route {
  address: Address
  /** For a route of a web site. All others are served under `127.0.0.1` and `localhost`. */
  hostName?: string
  serve(request: RoutedRequest, operations: Operations): Promise<Reply>
}

/** A route that may wait or stream. Whatever it changes, it guards against repetition itself. */
export function route<Who, Params, Query, Body>(
  address: Address,
  expected: Expectation<Who, Params, Query, Body>,
  answer: (call: Call<Who, Params, Query, Body>) => Reply | Promise<Reply>,
): Route {
  return { address, serve: async request => answer(await checkCall(expected, request)) }
}

interface RepeatOptions<RouteCall> {
  /** With this code, in place of the usual one, a key that comes again with another request is refused. */
  conflictCode?: string
  /** Answers a repeat, for a record that may have moved on since the first answer. It must not do the work again. */
  onRepeat?: (call: RouteCall, first: WholeReply) => WholeReply
}

/** A route that changes something: in one transaction, and once for each idempotency key or operation id. */
export function writingRoute<Who extends Caller | undefined, Params, Query, Body>(
  address: Address,
  expected: Expectation<Who, Params, Query, Body>,
  answer: (call: Call<Who, Params, Query, Body>) => WholeReply,
  { conflictCode, onRepeat = (_call, first) => first }: RepeatOptions<Call<Who, Params, Query, Body>> = {},
): Route {
  return {
    address,
    async serve(request, operations) {
      const call = await checkCall(expected, request)
      return operations.once(call, { run: () => answer(call), repeat: first => onRepeat(call, first), conflictCode })
    },
  }
}

/**
 * A writing route that makes one record. Only the record's id is kept for a repeat, so the reply is always the
 * record as it is now, and what was deleted from it doesn't live on in an old reply.
 */
export function creatingRoute<Who extends Caller, Params, Query, Body>(
  address: Address,
  expected: Expectation<Who, Params, Query, Body>,
  steps: {
    create(call: Call<Who, Params, Query, Body>): string
    show(call: Call<Who, Params, Query, Body>, id: string): Reply
  },
): Route {
  return {
    address,
    async serve(request, operations) {
      const call = await checkCall(expected, request)
      const run = () => content('text/plain', steps.create(call))
      return steps.show(call, operations.once(call, { run, repeat: first => first }).body.toString())
    },
  }
}
