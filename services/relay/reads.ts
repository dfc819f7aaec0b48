import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newId } from '../store/tokens.ts'

export interface ReadRequest {
  session_id?: string
  /** Of a page of the history, or a resource cursor. */
  cursor?: string | null
  /** Only a cloud computer takes one. */
  query?: object
}

export interface Read {
  readonly id: string
  readonly hostId: string
  readonly request: ReadRequest
  readonly askedAt: number
  deliveredAt?: number
  /** Once the host has answered. */
  snapshot?: Record<string, unknown>
}

const lifetimeMs = 30_000
/** A host leaves some failing reads unanswered, and a held claim must not return them in a tight loop. */
const redeliverAfterMs = 400

/** Questions to hosts. They change nothing and can be asked again, so they live only in memory. */
export class Reads {
  private readonly open = new Map<string, Read>()

  constructor(private readonly dependencies: RecordDependencies) {}

  /** Whoever keeps the returned record also sees an answer that comes after they have stopped waiting. */
  ask(hostId: string, request: ReadRequest): Read {
    const read = { id: newId('read'), hostId, request, askedAt: this.dependencies.now() }
    this.open.set(read.id, read)
    this.dependencies.wakeups.wakeAll()
    return read
  }

  /** Returns nothing when the time is over first. */
  async answerTo(read: Read, limits: { signal: AbortSignal; waitMs: number }): Promise<Read['snapshot']> {
    await this.dependencies.wakeups.until(() => read.snapshot !== undefined, limits)
    return read.snapshot
  }

  due(hostId: string): Read[] {
    const now = this.dependencies.now()
    for (const { id, askedAt } of this.open.values()) if (now - askedAt > lifetimeMs) this.open.delete(id)
    return [...this.open.values()].filter(it => it.hostId === hostId && now - (it.deliveredAt ?? 0) >= redeliverAfterMs)
  }

  deliver(hostId: string): (ReadRequest & { read_id: string })[] {
    const reads = this.due(hostId)
    for (const read of reads) read.deliveredAt = this.dependencies.now()
    return reads.map(({ id, request }) => ({ read_id: id, ...request }))
  }

  receive(hostId: string, id: string, snapshot: Record<string, unknown>): void {
    const read = this.open.get(id)
    if (read?.hostId !== hostId) return
    read.snapshot = snapshot
    this.open.delete(id)
    this.dependencies.wakeups.wakeAll()
  }
}
