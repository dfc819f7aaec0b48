/*
 * Searches for users while a text is typed and keeps the text and the matches for UserSearch.
 */
import type { DriveAclCandidate } from '../../../common/drive/index.ts'
import { LatestRun, Store } from '../../base/index.ts'
import type { DriveApi } from '../nodes/drive-api.ts'

const shortestQuery = 2

export class UserSearchStore extends Store<{ text: string; candidates: readonly DriveAclCandidate[] }> {
  private readonly searches = new LatestRun(this.signal)

  constructor(
    private readonly api: Pick<DriveApi, 'candidates'>,
    private readonly limit: number,
  ) {
    super({ text: '', candidates: [] })
  }

  /** A search that fails finds nobody. */
  async search(text: string): Promise<void> {
    const query = text.trim()
    // Must come before the length check. Otherwise a running search could still bring matches
    // after the field was cleared.
    this.searches.abort()
    // The text is kept untrimmed, as the field shows it. Former matches stay until new ones
    // arrive, unless the query is too short.
    this.set({ text, ...(query.length < shortestQuery && { candidates: [] }) })
    if (query.length < shortestQuery) return
    await this.searches.run(
      signal => this.api.candidates(query, this.limit, signal).catch(() => ({ items: [] })),
      ({ items }) => this.set({ candidates: items }),
    )
  }
}
