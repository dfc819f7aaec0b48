import type { Delivery } from '../http/delivery.ts'
import { json, type Reply, type ReplyHeaders } from '../http/reply.ts'
import type { Clock } from '../store/clock.ts'

/** One way of answering badly. `work` is what the route would do; a fault may call it late, twice or never. */
export type Fault = (work: () => Promise<Reply>, signal: AbortSignal, clock: Clock) => Promise<Delivery>

/** Answers in the route's place, whether there is such a route or not. Texts and bytes go as they are. */
export function answerWith(status: number, body: unknown = {}, headers: ReplyHeaders = {}): Fault {
  const reply = json({}, status, headers)
  const raw = typeof body === 'string' || body instanceof Uint8Array
  return async () => ({ reply: { ...reply, body: Buffer.from(raw ? body : JSON.stringify(body)) } })
}

export function delay(ms: number): Fault {
  return async (work, signal, clock) => {
    const reply = await work()
    await clock.sleep(ms, signal)
    return { reply }
  }
}

/** Does the work, and answers when `release` has settled. */
export function holdAnswer(release: () => Promise<unknown>): Fault {
  return async work => {
    const reply = await work()
    await release()
    return { reply }
  }
}

/** Resets the connection and does nothing. */
export function dropRequest(): Fault {
  return async () => ({})
}

/** Does the work, then resets the connection. */
export function loseAnswer(): Fault {
  return async work => {
    await work()
    return {}
  }
}

/** Breaks the connection after so many bytes of a body, or so many events of a stream. */
export function cutAfter(count: number): Fault {
  return async work => {
    const reply = await work()
    if ('events' in reply) return { reply: { ...reply, events: firstOf(reply.events, count) }, broken: true }
    if ('chunks' in reply) return { reply: { ...reply, chunks: firstBytesOf(reply.chunks, count) }, broken: true }
    const headers = { ...reply.headers, 'content-length': String(reply.body.length) }
    return { reply: { ...reply, headers, body: reply.body.subarray(0, count) }, broken: true }
  }
}

/** Serves the request twice and sends the second answer; of a stream, every event is sent twice. */
export function answerTwice(): Fault {
  return async work => {
    const first = await work()
    return { reply: 'events' in first ? { ...first, events: doubled(first.events) } : await work() }
  }
}

/** For two requests: the first is served first, but its answer leaves after that of the second. */
export function answerOutOfOrder(): Fault {
  let releaseFirst: (() => void) | undefined
  return async (work, signal) => {
    const release = releaseFirst
    releaseFirst = undefined
    // The signal also fires when an answer has left.
    if (release) signal.addEventListener('abort', release)
    const overtaken = release ? undefined : new Promise<void>(resolve => (releaseFirst = resolve))
    const reply = await work()
    await overtaken
    return { reply }
  }
}

export function wrongContentType(): Fault {
  return changeReply(reply => ({ ...reply, headers: { ...reply.headers, 'content-type': 'text/html' } }))
}

export function withoutHeader(name: string): Fault {
  return changeReply(({ headers: { [name.toLowerCase()]: _dropped, ...headers }, ...reply }) => ({ ...reply, headers }))
}

/** Pads the body with blanks, so that nothing but its length is wrong. */
export function padBodyTo(sizeBytes: number): Fault {
  return changeBody(body => Buffer.concat([body, Buffer.alloc(Math.max(0, sizeBytes - body.length), ' ')]))
}

function changeBody(change: (body: Buffer) => string | Uint8Array): Fault {
  return changeReply(reply => ('body' in reply ? { ...reply, body: Buffer.from(change(reply.body)) } : reply))
}

function changeReply(change: (reply: Reply) => Reply): Fault {
  return async work => ({ reply: change(await work()) })
}

async function* firstOf(events: AsyncIterable<string>, count: number): AsyncIterable<string> {
  let left = count
  if (left === 0) return
  for await (const event of events) {
    yield event
    left--
    if (left === 0) return
  }
}

async function* firstBytesOf(chunks: AsyncIterable<Buffer>, count: number): AsyncIterable<Buffer> {
  let left = count
  for await (const chunk of chunks) {
    yield chunk.subarray(0, left)
    left -= chunk.length
    if (left <= 0) return
  }
}

async function* doubled(events: AsyncIterable<string>): AsyncIterable<string> {
  for await (const event of events) yield* [event, event]
}
