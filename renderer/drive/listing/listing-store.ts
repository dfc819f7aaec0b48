import type { DriveNode, DriveNodeList, DriveScope, DriveUsage } from '../../../common/drive/index.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { type CancelTimer, isRequestCancelled, keepUnchanged, LatestRun, Store } from '../../base/index.ts'
import type { DriveApi, NodeQuery } from '../nodes/drive-api.ts'
import { type DrivePath, foldersFirst } from '../nodes/drive-path.ts'
import { readNodes } from '../nodes/read-nodes.ts'
import type { OperationRunner } from '../page/operation-runner.ts'
import type { DriveView } from '../view/drive-view.ts'

/** As many as one move may carry. */
export const mostTicked = 100
const searchDelayMs = 250

export type KindFilter = '' | DriveNode['kind']

export interface ListingState {
  scope: DriveScope
  /** Each scope keeps its own. */
  paths: Record<DriveScope, DrivePath>
  recycled: boolean
  searchText: string
  /** The trimmed search text, once the typing has paused. */
  query: string
  kind: KindFilter
  /** Folders first. */
  items: readonly DriveNode[]
  cursor?: string
  usage?: DriveUsage
  loading: boolean
  /** The file that was opened last. */
  selectedFile: string | null
  ticked: readonly string[]
}

interface ListingDependencies {
  api: Pick<DriveApi, 'list' | 'usage'>
  operations: OperationRunner
  restored: Pick<DriveView, 'scope' | 'path' | 'recycled' | 'selectedFile'>
}

export const selectPath = ({ paths, scope }: ListingState) => paths[scope]
export const selectTickedNodes = ({ items, ticked }: ListingState) => items.filter(({ id }) => ticked.includes(id))

const unfiltered = { searchText: '', query: '', kind: '' } as const
const unselected = { selectedFile: null, ticked: [] } as const

/** Where the user is in the drive, and the rows of that place. */
export class ListingStore extends Store<ListingState> {
  private readonly loads = new LatestRun(this.signal)
  private cancelSearch?: CancelTimer
  private lastFailure = ''
  private isReading = false
  /** A read was put off or broken off, and is still to come. */
  private isOutdated = false

  constructor(private readonly dependencies: ListingDependencies) {
    const { scope, path, recycled, selectedFile } = dependencies.restored
    const paths = { owned: [], shared: [], [scope]: path }
    super({ ...unfiltered, scope, paths, recycled, selectedFile, items: [], ticked: [], loading: true })
  }

  protected override onStart(): void {
    void this.reload()
  }

  navigate(path: DrivePath, recycled: boolean, selectedFile: string | null): void {
    const { paths, scope } = this.state
    this.change({ ...unfiltered, ticked: [], paths: { ...paths, [scope]: path }, recycled, selectedFile })
  }

  renameFolder(folderId: string, name: string): void {
    const { paths, scope } = this.state
    const path = paths[scope].map(entry => (entry.id === folderId ? { ...entry, name } : entry))
    this.set({ paths: { ...paths, [scope]: path } })
  }

  changeScope(scope: DriveScope): void {
    this.change({ ...unfiltered, ...unselected, scope, recycled: false })
  }

  search(searchText: string): void {
    this.set({ ...unselected, searchText })
    this.followSearchText()
  }

  clearSearch(): void {
    this.set({ searchText: '', ticked: [] })
    this.followSearchText()
  }

  filter(kind: KindFilter): void {
    this.change({ ...unselected, kind })
  }

  clearFilters(): void {
    this.change(unfiltered)
  }

  select(selectedFile: string): void {
    this.set({ selectedFile })
  }

  tick(nodeId: string, isTicked: boolean): void {
    const others = this.state.ticked.filter(id => id !== nodeId)
    this.set({ ticked: isTicked && others.length < mostTicked ? [...others, nodeId] : others })
  }

  /** For nodes that leave the listing: the page's next start would look on every page for a selected file that has gone. */
  deselect(nodeIds: readonly string[]): void {
    const { selectedFile } = this.state
    if (selectedFile && nodeIds.includes(selectedFile)) this.set({ selectedFile: null })
  }

  untickAll(): void {
    this.set({ ticked: [] })
  }

  /**
   * The rows stay on the screen until as many have come anew. An unasked read leaves an operation's failure there, and
   * bars nothing: an upload causes one every other second, in which nobody could drop a second file.
   */
  async reload({ unasked = false } = {}): Promise<void> {
    const { operations } = this.dependencies
    // It follows what is being read: several come in a second, and a slow read that each broke off would never end.
    this.isOutdated = unasked && (this.isReading || operations.state.busyKind === 'load-more')
    if (this.isOutdated) return
    if (!unasked) this.set({ loading: true })
    if (!unasked || operations.state.error === this.lastFailure) operations.showError('')
    this.isReading = true
    try {
      await this.loads.run(
        signal => this.read(signal),
        ({ list, usage }) => {
          this.isReading = false
          this.show(list, { usage })
        },
      )
    } catch (error) {
      this.isReading = false
      if (!isRequestCancelled(error)) {
        this.lastFailure = failureText(error, '云盘暂不可用')
        operations.showError(this.lastFailure)
      }
      this.set({ loading: false })
    }
    this.catchUp()
  }

  async loadMore(): Promise<void> {
    const { api, operations } = this.dependencies
    const { items, cursor, loading } = this.state
    if (loading || !cursor) return
    const appendPage = () => {
      this.isOutdated ||= this.isReading
      this.isReading = false
      return this.loads.run(
        signal => api.list({ ...queryOf(this.state), before: cursor }, signal),
        page => this.show({ ...page, items: [...items, ...page.items] }),
      )
    }
    await operations.runDriveOperation(appendPage, 'load-more')
    this.catchUp()
  }

  /** Nobody waits for it: during a long upload one read after another would wait for the next. */
  private catchUp(): void {
    if (this.isOutdated && !this.isReading) void this.reload({ unasked: true })
  }

  private followSearchText(): void {
    this.cancelSearch?.()
    this.cancelSearch = this.timers.after(searchDelayMs, () => this.change({ query: this.state.searchText.trim() }))
  }

  private change(patch: Partial<ListingState>): void {
    const isSameListing = JSON.stringify(queryOf({ ...this.state, ...patch })) === JSON.stringify(queryOf(this.state))
    if (isSameListing) {
      this.set(patch)
      return
    }
    this.set({ ...patch, items: [], cursor: undefined, loading: true })
    void this.reload()
  }

  private async read(signal: AbortSignal): Promise<{ list: DriveNodeList; usage: DriveUsage }> {
    const { api } = this.dependencies
    const query = queryOf(this.state)
    const { items: shown, selectedFile } = this.state
    // A refresh doesn't look for the selected file: it may have left the folder, or is another folder's whose tab is open.
    const isSought = selectedFile !== null && shown.length === 0
    const isEnough = (items: DriveNode[]) =>
      items.length >= shown.length && (!isSought || items.some(({ id }) => id === selectedFile))

    const [list, usage] = await Promise.all([readNodes(api, query, isEnough, signal), api.usage(signal)])
    return { list, usage }
  }

  private show({ items, next_cursor }: DriveNodeList, more?: Partial<ListingState>): void {
    this.set({
      ...more,
      items: keepUnchanged(this.state.items, foldersFirst(items)),
      cursor: next_cursor ?? undefined,
      ticked: this.state.ticked.filter(id => items.some(item => item.id === id)),
      loading: false,
    })
  }
}

function queryOf(state: ListingState): NodeQuery {
  const { scope, recycled, query, kind } = state
  const status = recycled ? 'recycled' : 'active'
  return { parent_id: selectPath(state).at(-1)?.id, status, scope, q: query || undefined, kind: kind || undefined }
}
