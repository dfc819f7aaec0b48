/*
 * Loads, filters and pages the results of one conversation tool and keeps the reading place so
 * that a later visit can resume there. A field change is reported at once, but the query is
 * rebuilt and the list reloaded only after a pause in typing. Pages go through load and take,
 * which append to the rows or begin a new list. Change events can blank recalled rows or restart
 * the list, and menu actions run through act. Authors load separately but share the error field
 * with the list.
 */
import type { BusinessChangesEvent, ConversationRef } from '../../../../common/account/index.ts'
import type { ReadingPosition } from '../../../../common/collaboration/index.ts'
import { LatestRun, onWindowEvent, Store } from '../../../base/index.ts'
import { actionErrorText, isRefused } from '../../service/failures.ts'
import { toggleMessagePin } from '../../service/pins.ts'
import { nextCursor } from '../../service/requests.ts'
import {
  type Author,
  type ConversationTool,
  type ConversationToolEntry,
  type ConversationToolPage,
  readAuthors,
  readToolPage,
} from '../../service/tool-pages.ts'
import { rowIdOf, withdrawn } from './tool-entries.ts'
import { type ConversationToolFilter, conversationToolQuery, type FilterFields, fieldsOfFilter } from './tool-filter.ts'

const queryAfterMs = 280
export const maxRows = 500
/**
 * Larger than the 500 rows need at 50 a page, because cursors of pages whose rows were dropped are
 * kept too, so those pages can be fetched again.
 */
const maxCursors = 1000
const maxAuthors = 500

export interface ToolResultDependencies {
  conversation: ConversationRef
  tool: ConversationTool
  /** As the user left it. */
  filter: ConversationToolFilter
  /**
   * Called for each change of field, each new list and each accepted reading place, so the owner
   * holds the latest filter if the view goes away.
   */
  onFilter: (filter: ConversationToolFilter) => void
  /** A message was pinned or unpinned. */
  onChanged: () => void
}

export interface ResultRow {
  /** The row's own id, under the name that the virtual list knows. */
  message_id: string
  entry: ConversationToolEntry
  /** Of the page that brought it; null for the first. */
  pageCursor: string | null
}

export interface ToolResults {
  fields: FilterFields
  /**
   * The encoded query that the rows and cursors belong to. It lags behind fields while the user
   * types.
   */
  query: string
  rows: ResultRow[]
  /** Of every page that was loaded, in their order. */
  cursors: (string | null)[]
  /**
   * Undefined when there is no further page, which turns loadMore into a no-op.
   */
  olderCursor?: string
  /** Counts the lists that have begun anew. */
  listRevision: number
  lacksNames: boolean
  requiresFilter: boolean
  authors: Author[]
  authorCursor?: string
  loading: boolean
  /** An action of a row's menu runs. */
  acting: boolean
  error: string
}

/**
 * Spread over the state to empty the list. The undefined olderCursor has to be listed, or the old
 * cursor would survive the merge. Fields, query, authors and listRevision are left as they are.
 */
const noResults = { rows: [], cursors: [], olderCursor: undefined, lacksNames: false, requiresFilter: false }

/** The messages that one tool finds in a conversation: its search, its pins, or its files. */
export class ToolResultStore extends Store<ToolResults> {
  private readonly loads = new LatestRun(this.signal)
  private readonly authorLoads = new LatestRun(this.signal)
  /** A page that was on its way at the time may still hold them. */
  private readonly recalledIds = new Set<string>()
  private filter: ConversationToolFilter
  private cancelQuery: (() => void) | undefined
  /** The fields have changed since the query was made from them. */
  private isQueryStale = false

  constructor(private readonly dependencies: ToolResultDependencies) {
    const { filter } = dependencies
    // A resumed list reuses its old query word for word, because the saved cursor came from it.
    // Rebuilding a filter of 7 days would encode the present time and give a different query.
    const query = filter.resumeQuery ?? conversationToolQuery(filter, Date.now())
    const fields = fieldsOfFilter(filter)
    super({ ...noResults, fields, query, listRevision: 0, authors: [], loading: true, acting: false, error: '' })
    this.filter = filter
  }

  /** Where the list begins: where the user left it, else at its first row. */
  get reading(): ReadingPosition {
    const { anchorRow, anchorOffset = 0 } = this.filter
    const { rows } = this.state
    const left = rows.find(row => row.message_id === anchorRow)
    // Offsets are stored with the opposite sign to the list's own, so a saved -20 becomes 20
    // again. If the saved row is gone, the first row is used with offset 0, and an empty list
    // gives an empty id.
    const anchor = { id: (left ?? rows[0])?.message_id ?? '', offset: left ? -anchorOffset : 0 }
    return { top: 0, following: false, width: 0, anchor }
  }

  protected override onStart(): void {
    this.endWithView(onWindowEvent('vrd:business-changes', event => this.hear(event)))
    // Loads the page of the saved row, not the first one. It is not marked as a new list, so take
    // leaves the saved place alone.
    void this.load(this.filter.resumeCursor ?? null)
    this.loadFirstAuthors()
  }

  /**
   * Fields change at once so that inputs respond, and each call restarts the wait. Passing bare
   * fields to keep drops the old reading place, which belongs to the former query.
   */
  changeFilter(change: Partial<FilterFields>): void {
    const fields = { ...this.state.fields, ...change }
    this.keep(fields)
    this.set({ fields })
    this.isQueryStale = true
    this.cancelQuery?.()
    this.cancelQuery = this.timers.after(queryAfterMs, () => this.applyQuery())
  }

  applyQuery(): void {
    this.cancelQuery?.()
    this.isQueryStale = false
    const query = conversationToolQuery(this.state.fields, Date.now())
    // Typing a letter and deleting it within the wait gives the same query and costs no request. A
    // range in days encodes the current time, so its query normally differs.
    if (query === this.state.query) return
    this.set({ ...noResults, query })
    this.refresh()
  }

  /**
   * Asks for the first page of the current query. The rows on screen stay until the reply arrives,
   * unless the caller has emptied them.
   */
  refresh(): void {
    void this.load(null, { isNewList: true })
  }

  /** Beside the error, which may be that of either list. */
  retry(): void {
    this.refresh()
    if (this.state.authors.length === 0) this.loadFirstAuthors()
  }

  loadMore(): void {
    const { olderCursor } = this.state
    if (olderCursor) void this.load(olderCursor)
  }

  async loadAuthors(): Promise<void> {
    try {
      await this.authorLoads.run(
        signal => readAuthors(this.dependencies.conversation, this.state.authorCursor, signal),
        ({ items, next_cursor }) => {
          // Appends the new page and keeps the last 500 authors, so the earliest ones go first.
          const authors = [...this.state.authors, ...items].slice(-maxAuthors)
          this.set({ authors, authorCursor: next_cursor ?? undefined })
        },
      )
    } catch (failure) {
      this.set({ error: actionErrorText(failure) })
    }
  }

  /** A list reports its place once more as it goes, by when another may have taken over. */
  noteReading(listRevision: number, { anchor, top }: ReadingPosition): void {
    const { fields, query, rows } = this.state
    const row = rows.find(({ message_id }) => message_id === anchor?.id)
    // A place counts only if its row is still loaded, the query matches the fields, and the report
    // comes from the current list. Otherwise a departing list could save a cursor under a query it
    // does not belong to.
    if (!row || !anchor || this.isQueryStale || listRevision !== this.state.listRevision) return
    const place = { resumeCursor: row.pageCursor, anchorRow: anchor.id, anchorOffset: -anchor.offset }
    // At the very top of the first page only the fields are kept, so the next visit starts with a
    // fresh query. A row from a later page is saved even when top is 0, because the list then
    // began in the middle.
    this.keep(top > 0 || row.pageCursor ? { ...fields, resumeQuery: query, ...place } : fields)
  }

  /**
   * Failures end up in error and the returned promise still resolves, so callers need no catch and
   * acting is cleared either way.
   */
  async act(action: () => Promise<unknown>): Promise<void> {
    this.set({ acting: true, error: '' })
    await action().catch(failure => this.set({ error: actionErrorText(failure) }))
    this.set({ acting: false })
  }

  togglePin({ message_id, pin }: ConversationToolEntry): Promise<void> {
    return this.act(async () => {
      // If the toggle fails, the refresh and the onChanged call are both skipped. The refresh is
      // not awaited, so acting ends without waiting for the new list.
      await toggleMessagePin(this.dependencies.conversation, message_id, pin)
      this.refresh()
      this.dependencies.onChanged()
    })
  }

  private loadFirstAuthors(): void {
    if (this.dependencies.tool !== 'message-pins') void this.loadAuthors()
  }

  private keep(filter: ConversationToolFilter): void {
    this.filter = filter
    this.dependencies.onFilter(filter)
  }

  private async load(cursor: string | null, { isNewList = false } = {}): Promise<void> {
    const { conversation, tool } = this.dependencies
    this.set({ loading: true, error: '' })
    try {
      await this.loads.run(
        signal => readToolPage(conversation, tool, { query: this.state.query, cursor }, signal),
        page => this.take(page, cursor, isNewList),
      )
    } catch (failure) {
      // A refusal, such as the 403 reply in the tests, also empties the list. After other failures
      // the loaded rows stay and can still be read.
      this.set({ ...(isRefused(failure) && noResults), loading: false, error: actionErrorText(failure) })
    }
  }

  private take(page: ConversationToolPage, pageCursor: string | null, isNewList: boolean): void {
    const { rows, cursors } = isNewList ? noResults : this.state
    // Each row remembers the cursor of its page, which is what noteReading saves for resuming.
    const more = page.items.map(entry => ({ message_id: rowIdOf(entry), entry, pageCursor }))
    // A new list starts at the top, so any saved anchor is dropped here.
    if (isNewList) this.keep(this.state.fields)
    // Cutting from the front drops the earliest loaded rows: 500 rows plus a page of 50 lose the
    // first 50. Recalled ids are applied to the new rows too.
    this.set({
      rows: this.withoutRecalled([...rows, ...more].slice(-maxRows)),
      cursors: [...cursors, pageCursor].slice(-maxCursors),
      olderCursor: nextCursor(page),
      listRevision: this.state.listRevision + Number(isNewList),
      lacksNames: page.metadata_coverage === 'legacy_names_missing',
      requiresFilter: page.requires_filter === true,
      loading: false,
    })
  }

  private hear({ page }: BusinessChangesEvent): void {
    for (const { entity_id, change_kind, message_id } of page?.items ?? []) {
      if (entity_id !== this.dependencies.conversation.id) continue
      if (change_kind === 'recalled' && message_id) {
        this.recalledIds.add(message_id)
        this.set({ rows: this.withoutRecalled(this.state.rows) })
      }
      // Access may have changed, so the rows vanish before the new request is answered, and the
      // reply decides what is shown again.
      if (change_kind === 'removed' || change_kind === 'permission') {
        this.set(noResults)
        this.refresh()
      }
    }
  }

  private withoutRecalled(rows: ResultRow[]): ResultRow[] {
    // Compares the message id inside the entry, not the row id, so every attachment row of a
    // recalled message is blanked. The rows stay in place, which keeps their count and ids stable.
    return rows.map(row => (this.recalledIds.has(row.entry.message_id) ? { ...row, entry: withdrawn(row.entry) } : row))
  }
}
