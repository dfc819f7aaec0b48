/*
 * Runs an HTTP server that plays a model provider for the length of a test. Each body is parsed
 * and recorded in `received` before its answer function writes anything, so a test can see a
 * request whose answer is still under way. The helpers below build those functions, from event
 * streams to plain refusals.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { onTestFinished } from 'vitest'

type Body = { messages?: Record<string, unknown>[] } & Record<string, unknown>

export type EndpointAnswer = (response: ServerResponse, body: Body) => unknown

/** Somebody else's model service. It gives the answers in their order, and the last one again and again. */
export async function startModelEndpoint(...answers: EndpointAnswer[]) {
  const received: { url?: string; authorization?: string; body: Body }[] = []
  const server = createServer(async (request, response) => {
    const body = (await json(request)) as Body
    const count = received.push({ url: request.url, authorization: request.headers.authorization, body })
    // With two answers, the second and third requests both get the second one. Without any,
    // nothing is written and the request stays open until the test ends.
    await (answers[count - 1] ?? answers.at(-1))?.(response, body)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // `close` alone would leave a stream that is still being answered open.
  onTestFinished(() => server.close().closeAllConnections())
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, received }
}

/** Seven bytes at a time, so that line ends and characters are cut in two. */
export function sending(eventStream: string): EndpointAnswer {
  const bytes = Buffer.from(eventStream)
  return async response => {
    response.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8' })
    for (let start = 0; start < bytes.length; start += 7) {
      // The write happens first, then a turn of the event loop passes before the next piece.
      await nextTurn(response.write(bytes.subarray(start, start + 7)))
    }
    response.end()
  }
}

export function streaming(...events: unknown[]): EndpointAnswer {
  const lines = events.map(event => `data: ${typeof event === 'string' ? event : JSON.stringify(event)}`)
  // The empty last string gives the final event its closing blank line.
  return sending([': keep-alive', ...lines, ''].join('\r\n\r\n'))
}

export function refusing(status: number, body = ''): EndpointAnswer {
  return response => response.writeHead(status, { location: '/v2' }).end(body)
}

/** One event of a Chat Completions stream. */
export const chunk = (delta: object, finish_reason: string | null = null) => ({ choices: [{ delta, finish_reason }] })

/**
 * An undefined `index` or `id` disappears when `streaming` turns the event into JSON.
 */
export const callPiece = (index: number | undefined, piece: object, id?: string) =>
  chunk({ tool_calls: [{ index, id, function: piece }] })
