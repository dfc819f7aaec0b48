import type { Unsubscribe } from '../../lib/pure/emitter.ts'

/** Who sent a message, as it was at that moment. The page's scripts can't forge it. */
export interface Sender {
  pageId: number
  isMainFrame: boolean
  url: string
}

/** What it throws rejects the page's call with the error's message. */
export type MessageHandler = (payload: unknown, sender: Sender) => unknown

export type MessageListener = (values: unknown[], sender: Sender) => void

/**
 * The main process's end of the page's `PageLink`. Messages keep their order, and values keep `undefined`, NaN, dates,
 * maps, sets and bytes. A `Uint8Array` of any size may stand anywhere in a value: it takes the byte road by itself.
 */
export interface Messages {
  /** Answers the page's `invoke`. A channel has one handler at a time. */
  handle(channel: string, handler: MessageHandler): Unsubscribe
  /** Hears the page's `send`. */
  listen(channel: string, listener: MessageListener): Unsubscribe
  /** Tells those contents, or nobody when they are gone. */
  push(pageId: number, channel: string, ...values: unknown[]): void
}
