export interface PageRequest {
  method: string
  /** In the application's own scheme, such as `app://main/index.html`. */
  url: string
  /** Aborted when the page no longer waits for the answer. */
  signal: AbortSignal
}

export interface PageResponse {
  status: number
  /** The content type; plain text unless given. */
  type?: string
  body?: string | Uint8Array | AsyncIterable<Uint8Array>
}

export type PageHandler = (request: PageRequest) => PageResponse | Promise<PageResponse>

export interface Pages {
  /** Says what the window gets for its requests. Until then, they are answered with 404. */
  serve(handler: PageHandler): void
}
