/*
 * Carries requests, answers and notifications between the client and the runtime, in both
 * directions over one pair of streams. Incoming bytes are cut into lines. A line with a method
 * goes to `handle`, and its result or error is sent back under the same id, while a line without
 * one settles the question that `ask` left in `open`. All output passes through `send`, which
 * refuses a line over the limit, and each caller decides what that means.
 */
import type { Writable } from 'node:stream'
import {
  type ActiveFlag,
  type NotificationMethod,
  type Notifications,
  rpcErrorCodes,
  type ServerRequestMethod,
} from '../../common/runtime/index.ts'
import { isRecord, parseJson } from '../../lib/pure/records.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import { type Deferred, deferred } from '../../lib/pure/waiting/deferred.ts'
import type { Log } from '../extension.ts'
import { ClientRefusal } from './client-refusal.ts'
import { LineSplitter } from './line-splitter.ts'
import { RpcError } from './rpc-error.ts'

const incomingLimitBytes = 8 * MiB
/** The client ends the connection at 8 MiB of unread text, which may hold the start of the next line too. */
const outgoingLimitBytes = 7.5 * MiB

type MessageId = number | string

/**
 * `waitingOn` is what the thread's flags show while the question is open. Undefined means that the
 * question raises no flag.
 */
interface Question {
  method: ServerRequestMethod
  params: { threadId: string }
  waitingOn: ActiveFlag | undefined
}

/** One JSON object a line, in both directions. */
export class Connection {
  private readonly lines = new LineSplitter(incomingLimitBytes)
  /**
   * Holds a question from the moment it is sent until its `ask` settles. The keys are our own ids,
   * apart from those the client gives its requests.
   */
  private readonly open = new Map<number, Question & { answer: Deferred<unknown> }>()
  private lastId = 0

  constructor(
    private readonly output: Writable,
    private readonly handle: (method: string, params: unknown) => Promise<unknown>,
    private readonly log: Log,
  ) {}

  /** Whether the client reads more slowly than we write. */
  get isCongested(): boolean {
    // True from the write that filled the stream's buffer until it has drained. `send` doesn't
    // wait for that, so a caller with much to write has to look here.
    return this.output.writableNeedDrain
  }

  receive(chunk: Buffer): void {
    for (const line of this.lines.push(chunk)) {
      if ('tooLong' in line) this.refuseLongLine(line.head)
      else if (line.text.trim()) this.receiveMessage(parseJson(line.text))
    }
  }

  notify<Method extends NotificationMethod>(method: Method, params: Notifications[Method]): void {
    if (!this.send({ method, params })) this.log('notification-too-large', { method })
  }

  /**
   * Settles with the client's result, with a `ClientRefusal`, or with the signal's reason,
   * whichever comes first.
   */
  async ask(question: Question, signal: AbortSignal): Promise<unknown> {
    // A signal that is already aborted fires no further event, so without this check the question
    // would wait for an answer alone.
    signal.throwIfAborted()
    const id = ++this.lastId
    const { method, params } = question
    if (!this.send({ id, method, params })) throw new Error('The request is too large to be sent to the client')
    const answer = deferred<unknown>()
    const withdraw = () => answer.reject(signal.reason)
    this.open.set(id, { ...question, answer })
    signal.addEventListener('abort', withdraw)
    try {
      return await answer.promise
    } finally {
      // This runs for an answer, a refusal and a withdrawal alike. Once the entry is gone, a late
      // or second answer finds nothing, and the notification tells the client to stop showing the
      // question.
      signal.removeEventListener('abort', withdraw)
      this.open.delete(id)
      this.notify('serverRequest/resolved', { threadId: params.threadId, requestId: id })
    }
  }

  /** A client that opens a thread anew has forgotten what it was asked. */
  repeatQuestions(threadId: string): void {
    // The old id is kept, so an answer to either copy settles the same `ask`.
    for (const [id, { method, params }] of this.open) {
      if (params.threadId === threadId) this.send({ id, method, params })
    }
  }

  flagsOf(threadId: string): ActiveFlag[] {
    return [...this.open.values()].flatMap(({ params, waitingOn }) =>
      params.threadId === threadId && waitingOn ? [waitingOn] : [],
    )
  }

  private receiveMessage(message: unknown): void {
    if (!isRecord(message)) {
      this.refuse(null, new RpcError('A line must hold one JSON object', rpcErrorCodes.parseError))
      return
    }
    const { id, method, params, result, error } = message
    // `initialized` is the client's only notification, and nothing waits for it.
    if (typeof id !== 'number' && typeof id !== 'string') return
    // Nobody awaits `answer`, which is fine because it turns what `handle` throws into an error
    // reply.
    if (typeof method === 'string') void this.answer(id, method, params)
    else if (error) this.answerOf(id)?.reject(new ClientRefusal(String(isRecord(error) ? error.message : error)))
    else this.answerOf(id)?.resolve(result)
  }

  private async answer(id: MessageId, method: string, params: unknown): Promise<void> {
    try {
      const result = await this.handle(method, params)
      // The throw lands in the catch below, so the client gets a short error under its id and
      // isn't left waiting.
      if (!this.send({ id, result })) throw new RpcError('The answer is too large: read it in pages')
    } catch (error) {
      if (!(error instanceof RpcError)) this.log('request-failed', { method, error })
      this.refuse(id, error)
    }
  }

  /** Whoever waits for this line would wait for ever, so its head is searched for the id. */
  private refuseLongLine(head: string): void {
    const text = `A message may have at most ${incomingLimitBytes / MiB} MiB`
    // Only an id that comes first in the line is found. `{"id":7,"result":` gives 7 and counts as
    // an answer, so question 7 is rejected. `{"id":7,"method":` gives 7 too, but is refused as a
    // request.
    const found = parseJson(head.match(/^\s*\{\s*"id"\s*:\s*(\d+|"[^"]*")/)?.[1] ?? '')
    const id = typeof found === 'number' || typeof found === 'string' ? found : null
    const isAnswer = /^[^,]*,\s*"(result|error)"/.test(head)
    if (isAnswer && id !== null) this.answerOf(id)?.reject(new ClientRefusal(text))
    else this.refuse(id, new RpcError(text))
  }

  private refuse(id: MessageId | null, error: unknown): void {
    const code = error instanceof RpcError ? error.code : rpcErrorCodes.internalError
    this.send({ id, error: { code, message: messageOf(error).slice(0, 4000) } })
  }

  private answerOf(id: MessageId): Deferred<unknown> | undefined {
    // An id that comes back as the string `"7"` still finds question 7. Text that isn't a number
    // becomes NaN, which is no key here.
    return this.open.get(Number(id))?.answer
  }

  private send(message: object): boolean {
    const line = `${JSON.stringify(message)}\n`
    // The limit counts bytes with the line feed, not characters, as JSON may hold text that takes
    // several bytes each.
    if (Buffer.byteLength(line) > outgoingLimitBytes) return false
    this.output.write(line)
    return true
  }
}
