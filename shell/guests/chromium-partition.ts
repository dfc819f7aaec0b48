import { setMaxListeners } from 'node:events'
import type { Partition } from '../interface/partitions.ts'
import type { ChromiumGuest } from './chromium-guest.ts'
import type { GuestHost } from './guest-host.ts'
import type { Home } from './scopes.ts'

export class ChromiumPartition implements Partition {
  private readonly closing = new AbortController()
  private readonly home: Home
  private closed: Promise<void> | undefined

  constructor(
    home: Omit<Home, 'closed'>,
    private readonly liveHost: () => GuestHost,
  ) {
    // Each guest and each download listens.
    setMaxListeners(0, this.closing.signal)
    this.home = { ...home, closed: this.closing.signal }
  }

  createGuest(): ChromiumGuest {
    if (this.closing.signal.aborted) throw new Error('The partition is closed')
    return this.liveHost().createGuest(this.home)
  }

  /** Chromium reaches a partition only through one of its guests. */
  async clear(origin?: string): Promise<void> {
    const onlyOrigin = origin === undefined ? undefined : webOrigin(origin)
    const guest = this.liveHost().createGuest({ ...this.home, closed: new AbortController().signal })
    try {
      await guest.clearPartition(onlyOrigin)
    } finally {
      guest.close()
    }
  }

  close(): Promise<void> {
    this.closed ??= this.end()
    return this.closed
  }

  private async end(): Promise<void> {
    this.closing.abort()
    this.home.site?.close()
    // Without the window's page it can't be cleared. What it holds is in memory, and goes with Chromium.
    if (!this.home.options.lasting) await this.clear().catch(() => {})
  }
}

/** Chromium would clear everything for a text that is no origin. */
function webOrigin(text: string): string {
  if (!/^https?:/.test(text) || !URL.canParse(text)) throw new Error(`${text} isn't the origin of a web site`)
  return new URL(text).origin
}
