/*
 * Holds the children of one folder as store state and fills it in pages. The first read and
 * refreshes go through reload, further pages through loadMore, and both hand a reader to load,
 * which sets the flags and publishes the rows. Only one read runs at a time.
 */
import type { DriveNode, DriveNodeList } from '../../../common/drive/index.ts'
import { isRequestCancelled, keepUnchanged, LatestRun, Store } from '../../base/index.ts'
import type { DriveApi, NodeQuery } from '../nodes/drive-api.ts'
import { readNodes } from '../nodes/read-nodes.ts'

interface TreeLevelState {
  nodes: readonly DriveNode[]
  cursor?: string
  loading: boolean
  failed: boolean
}

/** The nodes of one expanded folder, page by page. */
export class TreeLevelStore extends Store<TreeLevelState> {
  private readonly loads = new LatestRun(this.signal)
  private isReading = false
  private isOutdated = false

  constructor(
    private readonly api: Pick<DriveApi, 'list'>,
    private readonly query: NodeQuery,
  ) {
    super({ nodes: [], loading: true, failed: false })
  }

  protected override onStart(): void {
    void this.reload()
  }

  /** The rows stay until as many have come anew. An upload causes several refreshes a second, so none breaks off a read. */
  async reload(): Promise<void> {
    // During a read this only leaves a mark, and load starts one reload at its end, so five
    // refreshes in that time cost one more read.
    this.isOutdated = this.isReading
    if (this.isReading) return
    const { length } = this.state.nodes
    await this.load(signal => readNodes(this.api, this.query, nodes => nodes.length >= length, signal))
  }

  async loadMore(): Promise<void> {
    const { nodes, cursor, loading } = this.state
    if (loading || !cursor) return
    await this.load(async signal => {
      const page = await this.api.list({ ...this.query, before: cursor }, signal)
      return { ...page, items: [...nodes, ...page.items] }
    })
  }

  private async load(read: (signal: AbortSignal) => Promise<DriveNodeList>): Promise<void> {
    this.isReading = true
    this.set({ loading: true, failed: false })
    try {
      await this.loads.run(read, ({ items, next_cursor }) =>
        this.set({
          nodes: keepUnchanged(this.state.nodes, items),
          cursor: next_cursor ?? undefined,
          loading: false,
        }),
      )
    } catch (error) {
      // The nodes aren't touched here, so rows already on show survive a failure. A cancelled read
      // doesn't count as failed.
      this.set({ loading: false, failed: !isRequestCancelled(error) })
    }
    // This has to be cleared before reload is called, or reload would only set the mark again and
    // return.
    this.isReading = false
    if (this.isOutdated) void this.reload()
  }
}
