import type { ListPage } from '../../../common/collaboration/index.ts'
import { isCursorInvalid } from './failures.ts'
import { nextCursor } from './requests.ts'

interface Checkpoint {
  updatedAfter: string
  cursor: string | null
}

/** Where the refreshing of a list stands: which changes it has seen, and how far it is through the pages of the next. */
export class PagingCheckpoint {
  private checkpoint: Checkpoint = { updatedAfter: '', cursor: null }

  reset(updatedAfter = ''): void {
    this.checkpoint = { updatedAfter, cursor: null }
  }

  /** Returns nothing when it was called off, or overtaken by a reset or another refresh. */
  async refresh<Page extends ListPage<unknown>>(
    load: (checkpoint: Checkpoint, signal: AbortSignal) => Promise<Page>,
    signal: AbortSignal,
  ): Promise<Page | undefined> {
    const taken = this.checkpoint
    const isLate = () => signal.aborted || this.checkpoint !== taken
    if (isLate()) return undefined
    let page: Page
    try {
      page = await load(taken, signal)
    } catch (error) {
      if (isLate()) return undefined
      if (!taken.cursor || !isCursorInvalid(error)) throw error
      this.reset(taken.updatedAfter)
      return this.refresh(load, signal)
    }
    if (isLate()) return undefined
    if (taken.cursor && nextCursor(page) === taken.cursor) {
      // Whoever reads on until the last page would ask for this one without end. Another try begins with the first.
      this.reset(taken.updatedAfter)
      throw new Error('会话分页没有前进，请重试。')
    }
    this.checkpoint = page.has_more
      ? { updatedAfter: taken.updatedAfter, cursor: page.next_cursor ?? null }
      : { updatedAfter: page.watermark ?? '', cursor: null }
    return page
  }
}
