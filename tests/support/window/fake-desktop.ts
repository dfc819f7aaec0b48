/*
 * Lets a test play the main process behind the bridge. A call made through `desktop` or from a
 * page reaches `invoke` by way of `link`; there it is noted, given to a handler, and its result or
 * refusal is wrapped for the bridge. Pushes go the other way, through an emitter to the link's
 * listeners. Handlers are looked up at the moment of the call, so one must be set before the page
 * asks, and may be replaced between calls.
 */
import { createDesktop } from '../../../bridge/desktop.ts'
import {
  type AnswerOf,
  type AskOf,
  type AskOfKind,
  type DesktopApi,
  type KindChannel,
  type KindOf,
  type PushChannel,
  type PushValues,
  type RequestChannel,
  type Sends,
  ungatedRequests,
} from '../../../common/bridge/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import type { PageLink } from '../../../lib/pure/wire/page-link.ts'

type Handler<Channel extends RequestChannel> = (ask: AskOf<Channel>) => AnswerOf<Channel> | Promise<AnswerOf<Channel>>

type KindHandlers<Channel extends KindChannel> = {
  [Kind in KindOf<Channel>]?: (
    ask: AskOfKind<Channel, Kind>,
  ) => AnswerOf<Channel, Kind> | Promise<AnswerOf<Channel, Kind>>
}

/**
 * The real `desktop` object with a test in place of the main process. A handler that throws a `DesktopError` refuses;
 * one that throws anything else is a call that doesn't arrive.
 */
export class FakeDesktop {
  private readonly handlers = new Map<string, (ask: never) => unknown>()
  private readonly kindHandlers = new Map<string, Record<string, (ask: never) => unknown>>()
  private readonly received: { channel: string; payload: unknown }[] = []
  private readonly pushes = new Emitter<Record<string, unknown[]>>()

  /**
   * These are arrow functions, so `link.invoke` and `link.send` still find this object when they
   * are handed over on their own.
   */
  readonly link: PageLink = {
    platform: 'linux',
    // The reader's id is dropped before the call is noted, so neither the handlers nor `asked` see
    // it.
    invoke: (channel, payload) => this.invoke(channel, channel === 'vrd:workbench' ? withoutReader(payload) : payload),
    send: (channel, ...values) => void this.received.push({ channel, payload: values }),
    on: (channel, listener) => this.pushes.on(channel, listener),
    pathsOf: async files => files.map(() => ''),
  }

  /**
   * Fields are set from top to bottom, so this must stay below `link`.
   */
  readonly desktop: DesktopApi = createDesktop(this.link)

  answer<Channel extends RequestChannel>(channel: Channel, handler: Handler<Channel>): this {
    // `invoke` looks at kinds first, so older kind handlers would otherwise hide the new one.
    this.kindHandlers.delete(channel)
    this.handlers.set(channel, handler)
    return this
  }

  /** Adds to the kinds that were given before. The others go on to the handler of the whole channel. */
  answerKinds<Channel extends KindChannel>(channel: Channel, handlers: KindHandlers<Channel>): this {
    this.kindHandlers.set(channel, { ...this.kindHandlers.get(channel), ...handlers })
    return this
  }

  refuse(channel: RequestChannel, code: string, message: string): this {
    // The rejection passes through the catch in `invoke`, so the asker receives `ok: false` with
    // this code and message.
    return this.answer(channel, () => Promise.reject(new DesktopError(code, message)))
  }

  disconnect(channel: RequestChannel): this {
    return this.answer(channel, () => Promise.reject(new Error('The call did not arrive')))
  }

  /** Lets calls wait. The list grows by one with each, and the test settles them in the order it likes. */
  hold<Channel extends RequestChannel>(channel: Channel): Deferred<AnswerOf<Channel>>[] {
    const waiting: Deferred<AnswerOf<Channel>>[] = []
    // After two calls the list holds two entries. Settling the second first answers the second
    // call, while the first still waits.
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

  askedKind<Channel extends KindChannel, Kind extends KindOf<Channel>>(
    channel: Channel,
    kind: Kind,
  ): AskOfKind<Channel, Kind>[] {
    return this.payloadsOf(channel).filter(payload => fieldsOf(payload).kind === kind) as AskOfKind<Channel, Kind>[]
  }

  sent<Channel extends keyof Sends>(channel: Channel): Sends[Channel][] {
    // Each entry is the list of values from one `send`, not a single value.
    return this.payloadsOf(channel) as Sends[Channel][]
  }

  private payloadsOf(channel: string): unknown[] {
    return this.received.filter(message => message.channel === channel).map(message => message.payload)
  }

  private async invoke(channel: string, payload: unknown): Promise<unknown> {
    // Noted before a handler is sought, so calls that are refused or have no handler count as
    // asked too.
    this.received.push({ channel, payload })
    // A kind without a handler of its own, or a payload without a kind, falls through to the
    // handler of the whole channel.
    const handler = this.kindHandlers.get(channel)?.[String(fieldsOf(payload).kind)] ?? this.handlers.get(channel)
    if (!handler) return { ok: false, code: 'NOT_IMPLEMENTED', message: `No answer for ${channel}` }
    try {
      const value = await handler(payload as never)
      // A handler that returns 5 gives `{ ok: true, value: 5 }`, but on an ungated channel just 5.
      return channel in ungatedRequests ? value : { ok: true, value }
    } catch (error) {
      if (!(error instanceof DesktopError)) throw error
      return { ok: false, code: error.code, message: error.message, details: error.details }
    }
  }
}

/** The fake always returns whole views. */
function withoutReader(payload: unknown): object {
  const { readerId: _, ...request } = fieldsOf(payload)
  return request
}
