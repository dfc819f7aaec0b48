// What the shell uses of Chromium's `<controlledframe>`, for which TypeScript has no types.

interface FrameEvents {
  loadstart: Event
  close: Event
  dialog: Event & { dialog: object }
  newwindow: Event & { targetUrl: string; windowOpenDisposition: string; window: PendingWindow }
  permissionrequest: Event & { permission: string; request: { url?: string; allow(): void; deny(): void } }
}

export interface PendingWindow {
  attach(frame: ControlledFrame): void
  discard(): void
}

interface HeadersEvent {
  response: { headers: Headers }
  setResponseHeaders(headers: Headers): void
}

interface Interceptor {
  addEventListener(name: 'headersreceived', listener: (event: HeadersEvent) => void): void
}

export type ControlledFrame = {
  partition: string
  src: string
  request: { createWebRequestInterceptor(options: object): Interceptor }
  addEventListener<Name extends keyof FrameEvents>(
    name: Name,
    listener: (event: FrameEvents[Name]) => void,
    options?: AddEventListenerOptions,
  ): void
  reload(): void
  back(): void
  forward(): void
  print(): void
  setZoomMode(mode: 'per-view'): Promise<void>
  setZoom(factor: number): Promise<void>
  clearData(options: { since: number }, kinds: { cache: boolean }): Promise<void>
  setClientHintsUABrandEnabled(enabled: boolean): void
} & HTMLElement

export function createFrame(partition: string): ControlledFrame {
  return Object.assign(document.createElement('controlledframe') as ControlledFrame, { partition, className: 'frame' })
}

/** For a frame that is in the document and has no page yet. Headers that a debugger adds come too late to count. */
export function addContentPolicy(frame: ControlledFrame, policy: string): void {
  // An empty pattern means all; `*://*/*` would miss addresses with a port.
  const options = { urlPatterns: [{}], blocking: true, includeHeaders: 'all' }
  const resourceTypes = ['main-frame', 'sub-frame']
  frame.request
    .createWebRequestInterceptor({ ...options, resourceTypes })
    .addEventListener('headersreceived', event => {
      const headers = new Headers(event.response.headers)
      headers.append('content-security-policy', policy)
      event.setResponseHeaders(headers)
    })
}
