/*
 * Stubs the browser globals that stores touch, turns on fake timers, and undoes both when the test
 * finishes. A test sets up its page first, moves time with `pass`, and then looks at what was
 * stored or raised.
 */
import { onTestFinished, vi } from 'vitest'
import type { BusinessReply } from '../../common/account/index.ts'
import type { FakeDesktop } from '../../tests/support/window/fake-desktop.ts'

/** What a page has around it, for stores that are tested without a browser. */
export function aPageOn({ desktop }: FakeDesktop) {
  const events: { name: string; detail: unknown }[] = []
  const storage = new Map<string, string>()
  const target = new EventTarget()
  // The EventTarget methods are bound because they would otherwise run with this plain object as
  // `this` and throw.
  vi.stubGlobal('window', {
    desktop,
    addEventListener: target.addEventListener.bind(target),
    removeEventListener: target.removeEventListener.bind(target),
    // Noted before it is dispatched, so an event without listeners is recorded too.
    dispatchEvent(event: CustomEvent) {
      events.push({ name: event.type, detail: event.detail })
      return target.dispatchEvent(event)
    },
  })
  vi.stubGlobal('document', Object.assign(new EventTarget(), { hidden: false, documentElement: { lang: 'zh-CN' } }))
  vi.stubGlobal('navigator', { onLine: true })
  vi.stubGlobal('localStorage', storageOver(storage))
  // It has a map of its own, so the returned `storage` shows only what went to localStorage.
  vi.stubGlobal('sessionStorage', storageOver(new Map()))
  vi.useFakeTimers()
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  return { storage, raised: (name: string) => events.filter(event => event.name === name).map(event => event.detail) }
}

function storageOver(values: Map<string, string>) {
  return {
    // Web storage gives null for a missing key, where a Map gives undefined.
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => values.set(key, value),
    removeItem: (key: string) => values.delete(key),
  }
}

/** Lets the page's timers run that far, and everything that waits for an answer already given. */
export const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

export function aReply(body: unknown, more: Partial<BusinessReply> = {}): BusinessReply {
  const bytes = new TextEncoder().encode(typeof body === 'string' ? body : JSON.stringify(body))
  const contentType = typeof body === 'string' ? 'text/plain' : 'application/json'
  // `more` comes last, so it can replace even the content type derived from the body.
  return { status: 200, contentType, bytes, requestId: 'request-1', ...more }
}
