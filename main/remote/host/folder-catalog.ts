import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import type { HostParts } from './phone-commands.ts'

const waitsMs = { betweenPasses: 10_000, afterFailure: 5000 }

/** Sends the list of a folder's sessions again and again, one page in each round. */
export class FolderCatalog {
  private pass = { epoch: newId(), generation: 1, page: 0 }
  private cursor: string | null = null
  private pause: Cooldown | undefined

  constructor(
    private readonly host: HostParts,
    private readonly clock: Clock,
  ) {}

  async sendPageIfDue(): Promise<void> {
    if (this.pause?.isRunning) return
    try {
      await this.sendPage()
      if (this.cursor) this.pass.page++
      else this.endPass(waitsMs.betweenPasses)
    } catch (error) {
      this.endPass(waitsMs.afterFailure)
      throw error
    }
  }

  private async sendPage(): Promise<void> {
    const { sessions, journal, request } = this.host
    const page = await sessions.listPage(this.cursor)
    const taskIds = new Map([...journal.tasks].map(([id, { sessionId }]) => [sessionId, id]))
    const items = page.items.map(item => ({ ...item, task_id: taskIds.get(item.session_id) }))
    await request('/host/catalog', { ...this.pass, complete: !page.nextCursor, items })
    this.cursor = page.nextCursor
  }

  private endPass(waitMs: number): void {
    this.pass = { epoch: newId(), generation: this.pass.generation + 1, page: 0 }
    this.cursor = null
    this.pause = new Cooldown(this.clock, waitMs)
  }
}
