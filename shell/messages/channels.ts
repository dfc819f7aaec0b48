/*
 * Keeps two registries by channel name: one handler that answers a call, and any number of
 * listeners that hear one-way messages. A call without a handler fails, while a message without
 * listeners just passes.
 */
import { Emitter, type Unsubscribe } from '../../lib/pure/emitter.ts'
import type { MessageHandler, MessageListener, Sender } from '../interface/messages.ts'

/** Who answers and who hears each of the page's channels. */
export class Channels {
  private readonly handlers = new Map<string, MessageHandler>()
  private readonly listeners = new Emitter<Record<`on ${string}`, Parameters<MessageListener>>>()

  handle(channel: string, handler: MessageHandler): Unsubscribe {
    if (this.handlers.has(channel)) throw new Error(`The channel ${channel} has a handler already`)
    this.handlers.set(channel, handler)
    return () => {
      // Calling this late must not remove a handler that has since been registered for the same
      // channel.
      if (this.handlers.get(channel) === handler) this.handlers.delete(channel)
    }
  }

  listen(channel: string, listener: MessageListener): Unsubscribe {
    return this.listeners.on(`on ${channel}`, listener)
  }

  async answer(channel: string, payload: unknown, sender: Sender): Promise<unknown> {
    const handler = this.handlers.get(channel)
    // Rejects the returned promise, as the method is async; DocumentLink turns that into a
    // `failure` message for the page.
    if (!handler) throw new Error(`No handler for the channel ${channel}`)
    return handler(payload, sender)
  }

  hear(channel: string, values: unknown[], sender: Sender): void {
    this.listeners.emit(`on ${channel}`, values, sender)
  }
}
