// What travels on the page's socket. In both directions the bytes of a message go ahead of its text. Each
// socket of a document names the document's id as its protocol.

/** The page's pause before it tries a socket or a fetch again that was cut. */
export const retryAfterMs = 250

/** Where the page asks its `alert` and `confirm`, and the status that means yes. */
export const questionPath = '/.shell/question'
export const agreedStatus = 202

export interface LinkSettings {
  /** Holds the secret of this run. */
  socketUrl: string
  platform: string
}

/**
 * The page's text frames are `kind, id, address, channel, value`, parted by tabs. The value of `pieces` is the size of
 * one array, whose bytes follow in several frames.
 */
export type PageMessageKind = 'invoke' | 'send' | 'paths' | 'dom-ready' | 'fetched' | 'pieces'

/** The main process's text frames hold one or more of these, one a line. */
export type MainMessage =
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'push'; channel: string; values: unknown[] }
  /** Stands for bytes that the page fetches itself. They are there until it says `fetched` of the path. */
  | { kind: 'bytes'; path: string; size: number }

/** The global under which the page lays the files of a `paths` call. */
export const filesKey = (id: number): string => `files of call ${id}`
