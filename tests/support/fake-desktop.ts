/*
 * Puts test-chosen answers behind the object that `createDesktop` builds. A request passes through
 * `link` to `invoke`, which records it, runs the channel's handler and wraps the outcome; sent
 * values land in the same record, while pushes go the other way through an emitter. A handler is
 * looked up when the request arrives, so it must be set before that.
 */
import { createDesktop } from '../../bridge/desktop.ts'
import {
  type AnswerOf,
  type AskOf,
  type DesktopApi,
  type PushChannel,
  type PushValues,
  type RequestChannel,
  type Sends,
  ungatedRequests,
} from '../../common/bridge/index.ts'
import { DesktopError } from '../../common/errors/index.ts'
import { type Deferred, deferred } from '../../lib/pure/deferred.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import type { PageLink } from '../../lib/pure/page-link.ts'

type Handler<Channel extends RequestChannel> = (ask: AskOf<Channel>) => AnswerOf<Channel> | Promise<AnswerOf<Channel>>

/**
 * The real `desktop` object with a test in place of the main process. A handler that throws a `DesktopError` refuses;
 * one that throws anything else is a call that doesn't arrive.
 */
export class FakeDesktop {
  private readonly handlers = new Map<string, (ask: never) => unknown>()
  /**
   * Requests and sends share this list in order of arrival. A send's payload is the array of its
   * values, even for a single one.
   */
  private readonly received: { channel: string; payload: unknown }[] = []
  private readonly pushes = new Emitter<Record<string, unknown[]>>()

  readonly link: PageLink = {
    platform: 'linux',
    invoke: (channel, payload) => this.invoke(channel, payload),
    send: (channel, ...values) => void this.received.push({ channel, payload: values }),
    on: (channel, listener) => this.pushes.on(channel, listener),
    pathsOf: async files => files.map(() => ''),
  }

  /**
   * Field initialisers run from top to bottom, so `link` has to stay above this one.
   */
  readonly desktop: DesktopApi = createDesktop(this.link)

  /**
   * One handler per channel: a later `answer`, `refuse`, `disconnect` or `hold` replaces the
   * earlier one.
   */
  answer<Channel extends RequestChannel>(channel: Channel, handler: Handler<Channel>): this {
    this.handlers.set(channel, handler)
    return this
  }

  refuse(channel: RequestChannel, code: string, message: string): this {
    return this.answer(channel, () => Promise.reject(new DesktopError(code, message)))
  }

  disconnect(channel: RequestChannel): this {
    return this.answer(channel, () => Promise.reject(new Error('The call did not arrive')))
  }

  /** Lets calls wait. The list grows by one with each, and the test settles them in the order it likes. */
  hold<Channel extends RequestChannel>(channel: Channel): Deferred<AnswerOf<Channel>>[] {
    const waiting: Deferred<AnswerOf<Channel>>[] = []
    this.answer(channel, () => {
      const call = deferred<AnswerOf<Channel>>()
      waiting.push(call)
      return call.promise
    })
    return waiting
  }

  push<Channel extends PushChannel>(channel: Channel, ...values: PushValues<Channel>): void {
    this.pushes.emit(channel, ...(values as unknown[]))
  }

  /** What was asked on this channel so far, oldest first. */
  asked<Channel extends RequestChannel>(channel: Channel): AskOf<Channel>[] {
    return this.payloadsOf(channel) as AskOf<Channel>[]
  }

  sent<Channel extends keyof Sends>(channel: Channel): Sends[Channel][] {
    return this.payloadsOf(channel) as Sends[Channel][]
  }

  private payloadsOf(channel: string): unknown[] {
    return this.received.filter(message => message.channel === channel).map(message => message.payload)
  }

  private async invoke(channel: string, payload: unknown): Promise<unknown> {
    // Recorded before the handler is looked up, so `asked` also shows calls that are refused,
    // still held or without a handler.
    this.received.push({ channel, payload })
    const handler = this.handlers.get(channel)
    if (!handler) return { ok: false, code: 'NOT_IMPLEMENTED', message: `No answer for ${channel}` }
    try {
      const value = await handler(payload as never)
      // An ungated channel gets the bare value. On the others a handler's 5 arrives as `{ ok:
      // true, value: 5 }`.
      return channel in ungatedRequests ? value : { ok: true, value }
    } catch (error) {
      // A refusal resolves with `ok: false`, on ungated channels too; other errors reject the
      // call.
      if (!(error instanceof DesktopError)) throw error
      return { ok: false, code: error.code, message: error.message, details: error.details }
    }
  }
}
