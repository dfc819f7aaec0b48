/*
 * Searches the drive's files for a text and gathers the answers page by page. A new text starts a
 * list afresh, loading more extends the one there is, and both go through one read, where a later
 * run takes the place of an earlier one.
 */
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import { LatestRun, Store } from '../../../base/index.ts'
import type { DriveFiles, LiteratureApi } from '../literature-api.ts'

interface DriveFileSearchState {
  text: string
  /** Nothing until the first search has an answer. */
  files?: DriveFiles['items']
  cursor?: string
  error: string
}

export class DriveFileSearchStore extends Store<DriveFileSearchState> {
  private readonly reads = new LatestRun(this.signal)

  constructor(private readonly api: Pick<LiteratureApi, 'driveFiles'>) {
    super({ text: '', error: '' })
  }

  protected override onStart(): void {
    void this.search('')
  }

  /**
   * The files found before stay in the state until the new answer replaces them, so the list
   * doesn't flash empty at each keystroke.
   */
  search(text: string): Promise<void> {
    // The cursor belongs to the text before.
    this.set({ text, cursor: undefined })
    return this.read([])
  }

  loadMore(): Promise<void> {
    return this.read(this.state.files ?? [])
  }

  /**
   * Its argument is what the new page is appended to: nothing for a new search.
   */
  private async read(earlier: DriveFiles['items']): Promise<void> {
    const { text, cursor } = this.state
    this.set({ error: '' })
    try {
      await this.reads.run(
        signal => this.api.driveFiles(text, cursor, signal),
        ({ items, next_cursor }) => this.set({ files: [...earlier, ...items], cursor: next_cursor || undefined }),
      )
    } catch (error) {
      this.set({ error: messageOf(error) })
    }
  }
}
