/*
 * Serves scripted model answers as server-sent events on a local port and keeps each request for
 * later checks. A request takes the next scripted answer, or asks `otherwise` when none is left,
 * and `play` runs the answer's steps in order on one response. A step is a function that writes to
 * the stream, changes its token count, ends it or holds it open. The functions at the end read
 * texts, tool results, pictures and tool names out of a kept request.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text as readText } from 'node:stream/consumers'

interface ContentPart {
  type: string
  text?: string
  image_url?: string
}

interface InputItem {
  type: string
  role?: string
  content?: ContentPart[]
  name?: string
  call_id?: string
  output?: string | ContentPart[]
}

interface DeclaredTool {
  type: string
  name: string
  parameters?: object
  tools?: DeclaredTool[]
}

export interface ModelRequest {
  url: string
  headers: IncomingHttpHeaders
  bytes: number
  body: { model: string; instructions?: string; input: InputItem[]; tools?: DeclaredTool[]; reasoning?: object }
  /** Resolves when the answer was sent or the runtime hung up. */
  closed: Promise<unknown>
}

interface AnswerStream {
  response: ServerResponse
  send(event: object): void
  totalTokens: number
}

/** One piece of an answer. Unless a step ends the response, `response.completed` follows the last. */
export type Step = (stream: AnswerStream) => unknown

/** A model that answers from a script, over real HTTP. */
export class TestModel {
  readonly requests: ModelRequest[] = []
  /** Answers whenever the script has run out. */
  otherwise: (request: ModelRequest) => Step | Step[] = () => say('Done.')
  private readonly answers: (Step | Step[])[] = []
  private readonly server = createServer(async (incoming, response) => {
    // Listens before the body is read, so a hang-up during the upload is not missed.
    const closed = once(response, 'close')
    // Reading fails when the runtime hangs up before its request is complete. There is then nobody
    // to answer, and the request is not recorded.
    const text = await readText(incoming).catch(() => undefined)
    if (text === undefined) return
    const { url = '', headers } = incoming
    const request = { url, headers, bytes: Buffer.byteLength(text), body: JSON.parse(text), closed }
    this.requests.push(request)
    // One entry is used up for each request, whichever thread sent it. `otherwise` is looked up at
    // this moment, so a test may replace it between requests.
    const answer = this.answers.shift() ?? this.otherwise(request)
    await play(Array.isArray(answer) ? answer : [answer], response)
  })

  static async start(): Promise<TestModel> {
    const model = new TestModel()
    // Port 0 lets the system pick a free one, which `url` reads back. That works only once the
    // server listens.
    await once(model.server.listen(0, '127.0.0.1'), 'listening')
    return model
  }

  get url(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}/api/model/v1`
  }

  get lastRequest(): ModelRequest {
    const request = this.requests.at(-1)
    if (!request) throw new Error('The model was never asked')
    return request
  }

  /** One answer for each of the next requests. */
  script(...answers: (Step | Step[])[]): void {
    this.answers.push(...answers)
  }

  close(): void {
    this.server.close()
    // `close` alone just stops new connections, and an answer that still hangs would keep its own
    // open.
    this.server.closeAllConnections()
  }
}

async function play(steps: Step[], response: ServerResponse): Promise<void> {
  response.setHeader('content-type', 'text/event-stream')
  const stream = {
    response,
    totalTokens: 100,
    send: (event: object) => void response.write(`data: ${JSON.stringify(event)}\n\n`),
  }
  // Checked before each step, because the one before may have ended the response, as `refuse`
  // does, or the runtime may have hung up meanwhile.
  for (const step of steps) if (!response.writableEnded && !response.destroyed) await step(stream)
  if (response.writableEnded || response.destroyed) return
  stream.send({ type: 'response.completed', response: { usage: { total_tokens: stream.totalTokens } } })
  response.end()
}

export const event =
  (body: object): Step =>
  ({ send }) =>
    send(body)

const done = (item: object) => event({ type: 'response.output_item.done', item })

export const textDelta = (delta: string): Step => event({ type: 'response.output_text.delta', delta })

/**
 * Streams each piece as a delta and then the finished message with the whole text: `say('a', 'b')`
 * sends two deltas and one item with `ab`.
 */
export const say =
  (...pieces: string[]): Step =>
  stream => {
    for (const piece of pieces) textDelta(piece)(stream)
    done({ type: 'message', role: 'assistant', content: [{ type: 'output_text', text: pieces.join('') }] })(stream)
  }

export const think =
  (text: string): Step =>
  stream => {
    stream.send({ type: 'response.reasoning_summary_text.delta', summary_index: 0, delta: text })
    done({ type: 'reasoning', summary: [{ type: 'summary_text', text }], encrypted_content: 'sealed' })(stream)
  }

/** Text as `input` makes it a free-form call. */
export function call(name: string, input: object | string, namespace?: string): Step {
  const form =
    typeof input === 'string'
      ? { type: 'custom_tool_call', input }
      : { type: 'function_call', arguments: JSON.stringify(input) }
  // The call id is drawn when the step is played, so a step that is used twice makes two distinct
  // calls. Without a namespace the key is left out of the JSON.
  return stream => done({ ...form, call_id: randomUUID(), name, namespace })(stream)
}

export const usage =
  (totalTokens: number): Step =>
  stream => {
    stream.totalTokens = totalTokens
  }

/**
 * `writeHead` overrides the event-stream type that `play` has set, and `end` keeps
 * `response.completed` from following.
 */
export const refuse =
  (status: number, body: object): Step =>
  ({ response }) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))

/** Stays silent until the runtime hangs up. */
export const hang: Step = ({ response }) => once(response, 'close')

/**
 * Parts without text are dropped and the rest joined by line breaks; missing content gives an
 * empty string.
 */
const textOfParts = (parts: string | ContentPart[] = []) =>
  typeof parts === 'string' ? parts : parts.flatMap(part => part.text ?? []).join('\n')

export function textsOf({ body }: ModelRequest, role: 'developer' | 'user' | 'assistant'): string[] {
  return body.input.filter(item => item.role === role).map(item => textOfParts(item.content))
}

/** What the tools answered, the oldest first. */
export function resultsOf({ body }: ModelRequest): string[] {
  return body.input.filter(item => item.type.endsWith('_output')).map(item => textOfParts(item.output))
}

/**
 * Looks at an item's content first and at its output only if it has none. An output that is plain
 * text holds no pictures.
 */
export function picturesOf({ body }: ModelRequest): string[] {
  const parts = body.input.flatMap(item => item.content ?? (Array.isArray(item.output) ? item.output : []))
  return parts.flatMap(part => part.image_url ?? [])
}

/** Members of a namespace as `namespace.name`. */
export function toolNamesOf({ body }: ModelRequest): string[] {
  // A tool with members yields one name for each of them and not its own; a tool without yields
  // its plain name.
  return (body.tools ?? []).flatMap(tool => tool.tools?.map(member => `${tool.name}.${member.name}`) ?? tool.name)
}
