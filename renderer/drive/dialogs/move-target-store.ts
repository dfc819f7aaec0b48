/*
 * Lets the user walk through folders to choose where nodes move to, and judges whether the chosen
 * place will do. The store starts at the root, goTo() enters another folder or scope, and load()
 * adds pages to the folders shown. isMovePossible() works on the same scope and path.
 */
import type { DriveNode, DriveScope } from '../../../common/drive/index.ts'
import { isRequestCancelled, LatestRun, Store } from '../../base/index.ts'
import type { DriveApi } from '../nodes/drive-api.ts'
import { type DrivePath, folderIdOf } from '../nodes/drive-path.ts'
import { failureText } from '../nodes/failures.ts'
import { mayMoveTo } from '../nodes/rights.ts'

const pageSize = 100

export interface MoveTargetState {
  scope: DriveScope
  path: DrivePath
  folders: readonly DriveNode[]
  cursor?: string
  loading: boolean
  loadError: string
}

/** Whether the move would be allowed, would change something, and wouldn't put a folder into itself. */
export function isMovePossible({ scope, path }: Pick<MoveTargetState, 'scope' | 'path'>, nodes: readonly DriveNode[]) {
  // One node from elsewhere is enough: moving nodes with the parents A and B into A still changes
  // something.
  const changesPlace = nodes.some(node => node.parent_id !== folderIdOf(path))
  // The path names the folders from the root down to the target. With the path A, B a move of A is
  // refused, since B lies in it.
  const leadsThroughItself = path.some(entry => nodes.some(({ id }) => id === entry.id))
  return mayMoveTo(scope, path, nodes) && changesPlace && !leadsThroughItself
}

/** The folder that the move dialog stands in, and the folders within it. */
export class MoveTargetStore extends Store<MoveTargetState> {
  private readonly loads = new LatestRun(this.signal)

  constructor(
    private readonly api: Pick<DriveApi, 'list'>,
    scope: DriveScope,
  ) {
    super({ scope, path: [], folders: [], loading: true, loadError: '' })
  }

  protected override onStart(): void {
    void this.load()
  }

  goTo(path: DrivePath, scope = this.state.scope): Promise<void> {
    // Folders and cursor must be emptied before load(), which appends to the one and continues
    // from the other.
    this.set({ scope, path, folders: [], cursor: undefined })
    return this.load()
  }

  /** Adds the next page. */
  async load(): Promise<void> {
    const { scope, path, folders, cursor: before } = this.state
    const query = { parent_id: path.at(-1)?.id, kind: 'folder', status: 'active', scope, limit: pageSize } as const
    this.set({ loading: true, loadError: '' })
    try {
      await this.loads.run(
        signal => this.api.list({ ...query, before }, signal),
        ({ items, next_cursor }) =>
          this.set({ folders: [...folders, ...items], cursor: next_cursor ?? undefined, loading: false }),
      )
    } catch (error) {
      // Folders and cursor stay as they were, so another load() asks for the same page again.
      this.set({ loading: false, loadError: isRequestCancelled(error) ? '' : failureText(error, '目标目录加载失败。') })
    }
  }
}
