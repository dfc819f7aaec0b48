/*
 * Searches a conversation page by page and keeps the matches, the cursor and the current match in
 * one state. Typing and retrying start from nothing, while `searchOn` goes on from the stored
 * cursor. A run ends at a limit of pages or matches, so a long history takes several. How a page
 * is read is passed in, and the store only relies on its result or rejection.
 */
import type {
  ConversationSearchMatch,
  ConversationSearchPage,
  ConversationSearchRequest,
} from '../../../common/conversation/index.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { askDesktop, type CancelTimer, LatestRun, Store, valueOrThrow } from '../../base/index.ts'

interface SearchState extends ConversationSearchPage {
  text: string
  /** Of the current match, or -1. */
  index: number
  searching: boolean
  error: string
}

/** Rejects with the words to show. */
export type SearchPage = (request: ConversationSearchRequest, signal: AbortSignal) => Promise<ConversationSearchPage>

export const searchLocalPage: SearchPage = async request =>
  valueOrThrow(await askDesktop(() => window.desktop.conversationSearch(request), ''))

interface SearchDependencies {
  sessionId: string
  readPage: SearchPage
}

export const maxMatches = 1000
const maxMatchesPerRun = 200
const maxPagesPerRun = 25
const typingDelayMs = 250
const nothingFound = { matches: [], nextCursor: null, scanned: 0, index: -1, error: '' }

/** Searches one conversation from its newest end, a stretch at a time. */
export class ConversationSearchStore extends Store<SearchState> {
  private readonly runs = new LatestRun(this.signal)
  private readonly usedCursors = new Set<string>()
  private cancelStart?: CancelTimer

  constructor(private readonly dependencies: SearchDependencies) {
    super({ ...nothingFound, text: '', searching: false })
  }

  type(text: string): void {
    this.reset(text)
    if (text.trim()) this.cancelStart = this.timers.after(typingDelayMs, () => void this.searchOn())
  }

  retry(): Promise<void> {
    this.reset(this.state.text)
    return this.searchOn()
  }

  async searchOn(): Promise<void> {
    this.set({ searching: true, error: '' })
    // A failure becomes a text for the state, and the pages added before it stay listed.
    await this.runs.run(
      signal =>
        this.readPages(signal).then(
          () => '',
          failure => failureText(failure, '搜索暂不可用。'),
        ),
      error => this.set({ searching: false, error }),
    )
  }

  /** Returns the match that is current now. */
  select(index: number): ConversationSearchMatch | undefined {
    // An index outside the list changes nothing and returns undefined.
    const match = this.state.matches[index]
    if (match) this.set({ index })
    return match
  }

  step(by: 1 | -1): ConversationSearchMatch | undefined {
    const { index, matches } = this.state
    // With 5 matches and none current, a step back gives (0 - 1 + 5) % 5 = 4, the last, and a step
    // forward (-1 + 1 + 5) % 5 = 0. For an empty list the result is NaN, which selects nothing.
    const from = index < 0 && by < 0 ? 0 : index
    return this.select((from + by + matches.length) % matches.length)
  }

  private reset(text: string): void {
    // The delayed start and the current run are stopped before the state is emptied, or pages for
    // the old text could end up in the new list.
    this.cancelStart?.()
    this.runs.abort()
    this.usedCursors.clear()
    // Set before the typing delay is over, so that the empty list isn't shown as a result
    // meanwhile.
    this.set({ ...nothingFound, text, searching: text.trim() !== '' })
  }

  private async readPages(signal: AbortSignal): Promise<void> {
    const { sessionId, readPage } = this.dependencies
    const query = this.state.text.trim()
    // From 150 matches a run aims for 350, from 900 for 1000. The check comes before a page is
    // read, so the last page may go beyond, and at 1000 none is read.
    const enough = Math.min(this.state.matches.length + maxMatchesPerRun, maxMatches)
    for (let page = 0; page < maxPagesPerRun && this.state.matches.length < enough; page++) {
      const found = await readPage({ sessionId, query, cursor: this.state.nextCursor }, signal)
      // The run may have been aborted during the read, and the list then belongs to another
      // search.
      signal.throwIfAborted()
      this.add(found)
      const { nextCursor } = found
      if (!nextCursor) break
      // The page itself has been added by now. Going on with a cursor that was seen before, even
      // in an earlier run, could loop.
      if (this.usedCursors.has(nextCursor)) throw new Error('搜索历史分页异常，请重试。')
      this.usedCursors.add(nextCursor)
    }
  }

  private add(page: ConversationSearchPage): void {
    const { matches, scanned } = this.state
    const known = new Set(matches.map(({ id }) => id))
    this.set({
      matches: [...matches, ...page.matches.filter(({ id }) => !known.has(id))],
      scanned: scanned + page.scanned,
      nextCursor: page.nextCursor,
    })
  }
}

export function searchStatusOf({ searching, error, matches, nextCursor, scanned }: SearchState): string {
  if (searching) return '正在搜索…'
  if (error) return '搜索未完成'
  const count = `${matches.length} 条匹配消息`
  if (nextCursor) return `${count} · 历史尚未搜索完`
  // With nothing scanned, as after a blank text, only the count is shown.
  return matches.length === 0 && scanned > 0 ? `${count} · 没有匹配内容` : count
}
