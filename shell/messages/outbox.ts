import { MiB } from '../../lib/pure/sizes.ts'
import { encodeValue } from '../../lib/pure/wire/value-codec.ts'
import type { MainMessage } from '../wire/link.ts'

const frameMs = 16
/** From here on a page fetches bytes faster than it takes them from its socket. */
const fetchedFromBytes = 2 * MiB

interface OutboxDependencies {
  send(frame: string | Uint8Array): void
  /** Returns the path under which the page can fetch these bytes. */
  offer(bytes: Uint8Array): string
}

/** Sends to one document, in order. The pushes of a burst travel together, so that the page wakes once a frame. */
export class Outbox {
  private lines: string[] = []
  private pause: NodeJS.Timeout | undefined

  constructor(private readonly dependencies: OutboxDependencies) {}

  /** Throws when the message holds something that can't be sent. */
  add(message: MainMessage): void {
    const { text, parts } = encodeValue(message)
    if (parts.length > 0) this.flush()
    for (const part of parts) this.dependencies.send(part.length < fetchedFromBytes ? part : this.ticketFor(part))
    this.lines.push(text)
    if (message.kind !== 'push') this.flush()
    else if (!this.pause) this.flushAndPause()
  }

  private flushAndPause(): void {
    this.pause = this.lines.length > 0 ? setTimeout(() => this.flushAndPause(), frameMs).unref() : undefined
    this.flush()
  }

  private flush(): void {
    if (this.lines.length > 0) this.dependencies.send(this.lines.join('\n'))
    this.lines = []
  }

  private ticketFor(bytes: Uint8Array): string {
    return JSON.stringify({
      kind: 'bytes',
      path: this.dependencies.offer(bytes),
      size: bytes.length,
    } satisfies MainMessage)
  }
}
