// What travels on the page's socket. In both directions the bytes of a message go ahead of its text.

export interface LinkSettings {
  /** Holds the secret of this run. */
  socketUrl: string
  platform: string
}

/** The page's text frames are `kind, id, address, channel, value`, parted by tabs. */
export type PageMessageKind = 'invoke' | 'send' | 'paths' | 'dom-ready'

/** The main process's text frames hold one or more of these, one a line. */
export type MainMessage =
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'push'; channel: string; values: unknown[] }
  /** Stands for bytes that the page fetches itself. */
  | { kind: 'bytes'; path: string; size: number }

/** The global under which the page lays the files of a `paths` call. */
export const filesKey = (id: number): string => `files of call ${id}`
