// The little that Node and browsers have in common, for code that runs in both and may see neither.

declare class URLSearchParams implements Iterable<[string, string]> {
  constructor(init?: string | Record<string, string> | Iterable<[string, string]>)
  readonly size: number
  append(name: string, value: string): void
  /**
   * Replaces every value of the name, where `append` adds one beside them.
   */
  set(name: string, value: string): void
  /**
   * Null for an absent name, but an empty string for one that stands without a value.
   */
  get(name: string): string | null
  getAll(name: string): string[]
  has(name: string): boolean
  keys(): IterableIterator<string>
  [Symbol.iterator](): IterableIterator<[string, string]>
}

declare class URL {
  /**
   * Throws on a text that is no URL, and on a relative one without a base; `canParse` tells
   * beforehand.
   */
  constructor(url: string, base?: string)
  static canParse(url: string, base?: string): boolean
  readonly origin: string
  /**
   * Stays tied to the URL: a change made here shows in `search` and `href`.
   */
  readonly searchParams: URLSearchParams
  href: string
  protocol: string
  username: string
  password: string
  host: string
  hostname: string
  port: string
  pathname: string
  search: string
  hash: string
}

declare class TextEncoder {
  encode(text: string): Uint8Array<ArrayBuffer>
}

declare class TextDecoder {
  /**
   * With `fatal`, malformed bytes throw instead of becoming U+FFFD.
   */
  constructor(encoding?: string, options?: { fatal?: boolean })
  decode(bytes: Uint8Array): string
}

declare const console: { error(...values: unknown[]): void }
/** Only in a page. */
declare const reportError: ((error: unknown) => void) | undefined
declare const crypto: { randomUUID(): string }
declare function structuredClone<T>(value: T): T
/**
 * Takes one character for each byte and throws on any above U+00FF, so other text must be encoded
 * first.
 */
declare function btoa(binary: string): string
declare function atob(base64: string): string
