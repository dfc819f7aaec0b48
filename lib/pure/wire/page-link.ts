import type { Unsubscribe } from '../emitter.ts'

/**
 * The page's end of the shell's message road. The shell hands it to the window's preload script as the variable
 * `pageLink`, in a closure that the page's own scripts can't reach. Values keep bytes, `undefined` and NaN.
 */
export interface PageLink {
  /** Node's name for the operating system. */
  readonly platform: string
  /**
   * Rejects only when the road itself fails: no handler, or a payload that can't be sent. Large bytes are read little by
   * little, so they must stay as they are until the answer comes.
   */
  invoke(channel: string, payload?: unknown): Promise<unknown>
  send(channel: string, ...values: unknown[]): void
  on(channel: string, listener: (...values: unknown[]) => void): Unsubscribe
  /** The local paths of dropped, pasted or chosen `File` objects, in order; '' for one that has none. */
  pathsOf(files: readonly object[]): Promise<string[]>
}
