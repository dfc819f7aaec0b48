import type { Clock } from '../../../lib/pure/clock.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { RemoteWorkspaceCatalog } from '../reads/catalog.ts'
import type { RelayRequest } from './receipt-outbox.ts'

interface CatalogPublisherDependencies {
  build(): Promise<RemoteWorkspaceCatalog>
  /** Changes whenever the catalogue may have. */
  stamp(): string
  request: RelayRequest
  clock: Clock
}

const pageSize = 100
const waitsMs = { regular: 30_000, betweenBuilds: 2000, afterChange: 250, afterFailure: 3000 }

/** Tells the relay of each kind of the catalogue that has changed. */
export class CatalogPublisher {
  private readonly published = new Map<string, string>()
  private generation: number
  private dueAt = 0
  private builtAt = 0
  private stamp = ''
  private changedAt: number | undefined

  constructor(private readonly dependencies: CatalogPublisherDependencies) {
    this.generation = dependencies.clock.now()
  }

  /** It comes with every streamed piece of an answer, so the stamp is compared only once a round. */
  noteChange(): void {
    this.changedAt ??= this.dependencies.clock.now()
  }

  makeDue(): void {
    this.dueAt = 0
  }

  async publishIfDue(): Promise<void> {
    const { clock, build } = this.dependencies
    this.compareStamp()
    const now = clock.now()
    // A clock that was set back must not hold the catalogue up.
    if (now >= this.builtAt && now < this.dueAt) return
    this.builtAt = now
    this.dueAt = now + waitsMs.regular
    try {
      for (const [kind, items] of Object.entries(await build())) await this.publish(kind, items)
    } catch (error) {
      this.dueAt = clock.now() + waitsMs.afterFailure
      throw error
    }
  }

  private compareStamp(): void {
    const { changedAt } = this
    if (changedAt === undefined) return
    this.changedAt = undefined
    const stamp = this.dependencies.stamp()
    if (stamp === this.stamp) return
    this.stamp = stamp
    this.dueAt = Math.min(this.dueAt, Math.max(this.builtAt + waitsMs.betweenBuilds, changedAt + waitsMs.afterChange))
  }

  private async publish(kind: string, items: object[]): Promise<void> {
    const hash = sha256Hex(JSON.stringify(items))
    if (this.published.get(kind) === hash) return
    // If the answer to the last page is lost, nobody knows which list the relay shows.
    this.published.delete(kind)
    const generation = ++this.generation
    const pages = Math.max(1, Math.ceil(items.length / pageSize))
    for (let page = 0; page < pages; page++) {
      const part = { page, complete: page === pages - 1, items: items.slice(page * pageSize, (page + 1) * pageSize) }
      await this.dependencies.request('/host/workspace/catalog', { kind, generation, ...part })
    }
    this.published.set(kind, hash)
  }
}
