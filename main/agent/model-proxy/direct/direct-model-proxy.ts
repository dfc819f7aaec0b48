/*
 * Serves a loopback address to the runtime and forwards each request to the configured endpoint,
 * with the endpoint's key in place of the local token. Requests pass unchanged under the Responses
 * protocol and are translated both ways under the other. Each exchange has its own abort
 * controller, which the time limit, a closed response and the closing of the proxy all trigger.
 * Failures before the headers become an error status, and later ones break the connection.
 */
import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import type { ModelProtocol } from '../../../../common/agent/index.ts'
import { TooLargeError } from '../../../../lib/files/read-bounded.ts'
import { parseJson } from '../../../../lib/pure/records.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { Timers } from '../../../../lib/waiting/timers.ts'
import {
  beginEventStream,
  discardBody,
  type HttpRequest,
  readRequestBody,
  readResponseBody,
  sendError,
  sendEvent,
} from '../http-bodies.ts'
import { LoopbackServer } from '../loopback-server.ts'
import { toResponsesObject, translateChatStream } from './chat-answer.ts'
import { answerLimitBytes } from './chat-completions-translator.ts'
import { type ChatTranslation, toChatCompletionsRequest } from './chat-request.ts'
import { postToEndpoint } from './model-endpoint.ts'
import { requireProtocol, unsupported } from './protocol-check.ts'

const requestLimitBytes = 32 * MiB
/**
 * Covers the whole exchange, from reading the request to the end of the answer.
 */
const exchangeLimitMs = 30 * 60_000

export interface DirectModelProxyDependencies {
  endpoint: string
  /** Empty for an endpoint that asks for none. */
  apiKey: string
  /**
   * When missing, "responses" is assumed and nothing is translated.
   */
  protocol?: ModelProtocol
  request: HttpRequest
}

/** Stands between one runtime and an endpoint of the user's own: keeps its key, and translates where it must. */
export class DirectModelProxy {
  /** What the runtime presents in place of the endpoint's key. */
  readonly token = randomBytes(32).toString('hex')
  /**
   * The exchanges still running, kept so that closing can abort them.
   */
  private readonly requests = new Set<AbortController>()
  private readonly timers = new Timers()
  /**
   * Must come after the token, which its options read during initialization.
   */
  private readonly server = new LoopbackServer({
    path: '/responses',
    token: this.token,
    refusalStatus: 403,
    receive: (incoming, response) => this.receive(incoming, response),
  })

  constructor(private readonly dependencies: DirectModelProxyDependencies) {}

  /** Returns the runtime's base URL. */
  listen(): Promise<string> {
    return this.server.listen()
  }

  close(): Promise<void> {
    // Aborting first stops the calls to the endpoint, which could otherwise run on until their
    // time limit.
    for (const controller of this.requests) controller.abort()
    this.timers.close()
    return this.server.close()
  }

  private async receive(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const controller = new AbortController()
    const stopTimer = this.timers.after(exchangeLimitMs, () => controller.abort())
    this.requests.add(controller)
    // Stops the endpoint's work when the runtime hangs up. It also fires after a normal end, when
    // there is nothing left to abort.
    response.once('close', () => controller.abort())
    try {
      await this.forward(await readRequestBody(incoming, requestLimitBytes), response, controller.signal)
    } catch (error) {
      // An orderly end would let half an answer pass for a whole one.
      if (response.headersSent) response.destroy()
      else if (error instanceof TooLargeError) response.writeHead(413).end()
      else sendError(response, 502, { message: '模型连接中断，已有内容已保留。请检查连接后继续。' })
    } finally {
      // Runs however the exchange ends, so no timer or controller outlives it.
      stopTimer()
      this.requests.delete(controller)
    }
  }

  private async forward(body: Buffer, response: ServerResponse, signal: AbortSignal): Promise<void> {
    const { request, protocol = 'responses', ...endpoint } = this.dependencies
    // A request that can't be translated throws here, before the endpoint is called, and ends as a
    // 502.
    const translation = protocol === 'responses' ? undefined : toChatCompletionsRequest(parseJson(body.toString()))
    // Without a translation the bytes go on exactly as they came.
    const sent = translation ? JSON.stringify(translation.body) : body
    const answer = await postToEndpoint(request, { ...endpoint, protocol }, sent, signal)
    if (!answer.ok) await relayRefusal(answer, response)
    else if (!translation) await relayUnchanged(answer, response)
    else if (translation.body.stream) await relayChatStream(answer, response, translation, signal)
    else await relayChatObject(answer, response, translation)
  }
}

/** Without the endpoint's own words, which may quote the key. */
async function relayRefusal(answer: Response, response: ServerResponse): Promise<void> {
  await discardBody(answer)
  // Both statuses point to the model settings, and the rest get the general message. The status
  // itself is passed on either way.
  const isKeyRefused = answer.status === 401 || answer.status === 403
  const message = isKeyRefused ? '模型鉴权失败，请检查模型配置。' : '模型服务暂时无法响应，请稍后再试。'
  sendError(response, answer.status, { message })
}

async function relayUnchanged({ status, headers, body }: Response, response: ServerResponse): Promise<void> {
  const type = headers.get('content-type') ?? 'application/json'
  // An answer without a body is sent as an empty one. The pipeline also ends the response, and
  // rejects if either side fails midway.
  await pipeline(body ?? [], response.writeHead(status, { 'Content-Type': type, 'Cache-Control': 'no-store' }))
}

async function relayChatStream(
  { headers, body }: Response,
  response: ServerResponse,
  translation: ChatTranslation,
  signal: AbortSignal,
): Promise<void> {
  // Checked before the stream begins, so an answer of the wrong kind can still be told as a 502.
  requireProtocol(body && headers.get('content-type')?.includes('text/event-stream'), 'no event stream')
  beginEventStream(response)
  let sequence = 0
  for await (const event of translateChatStream(body, translation)) {
    // Numbers start at 0 with "response.created" and rise by one per event. Each event is awaited
    // before the next is taken from the translation.
    await sendEvent(response, JSON.stringify({ ...event, sequence_number: sequence++ }), signal)
  }
  // Reached only after the translation has seen its end mark. A fault throws before this, and the
  // connection is cut instead.
  response.end()
}

async function relayChatObject(answer: Response, response: ServerResponse, translation: ChatTranslation) {
  const body = await readResponseBody(answer, answerLimitBytes, unsupported('an answer that is too long'))
  // Translated in full before the headers are written, so a malformed answer becomes a 502 and not
  // a broken 200.
  const translated = JSON.stringify(toResponsesObject(parseJson(body.toString()), translation))
  response.writeHead(200, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' }).end(translated)
}
