import type { DriveNode } from '../../../common/drive/index.ts'
import { isRequestCancelled, keepUnchanged, LatestRun, Store } from '../../base/index.ts'
import type { DriveApi, NodeQuery } from '../nodes/drive-api.ts'

interface TreeLevelState {
  nodes: readonly DriveNode[]
  cursor?: string
  loading: boolean
  failed: boolean
}

/** The nodes of one expanded folder, page by page. */
export class TreeLevelStore extends Store<TreeLevelState> {
  private readonly loads = new LatestRun(this.signal)

  constructor(
    private readonly api: Pick<DriveApi, 'list'>,
    private readonly query: NodeQuery,
  ) {
    super({ nodes: [], loading: true, failed: false })
  }

  protected override onStart(): void {
    void this.reload()
  }

  /** What is shown stays until the first page has come. */
  reload(): Promise<void> {
    return this.load([])
  }

  async loadMore(): Promise<void> {
    const { nodes, cursor, loading } = this.state
    if (!loading && cursor) await this.load(nodes, cursor)
  }

  private async load(earlier: readonly DriveNode[], before?: string): Promise<void> {
    this.set({ loading: true, failed: false })
    try {
      await this.loads.run(
        signal => this.api.list({ ...this.query, before }, signal),
        page =>
          this.set({
            nodes: keepUnchanged(this.state.nodes, [...earlier, ...page.items]),
            cursor: page.next_cursor ?? undefined,
            loading: false,
          }),
      )
    } catch (error) {
      this.set({ loading: false, failed: !isRequestCancelled(error) })
    }
  }
}
