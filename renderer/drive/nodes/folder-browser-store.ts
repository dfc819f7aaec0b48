/*
 * Holds a place in the drive and loads the folders within it page by page. Starting the store or
 * calling `goTo` fetches the first page, and later calls of `load` append the page after the
 * stored cursor. The requests share one `LatestRun`, which is bound to the store's own signal.
 */
import type { DriveNode, DriveScope } from '../../../common/drive/index.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { isRequestCancelled, LatestRun, Store } from '../../base/index.ts'
import type { DriveApi } from './drive-api.ts'
import { type DrivePath, folderIdOf } from './drive-path.ts'

const pageSize = 100

interface FolderBrowserState {
  scope: DriveScope
  path: DrivePath
  folders: readonly DriveNode[]
  /**
   * Undefined before the first page and after the last. Calling `load` after the last would append
   * the first page again, so a caller has to check this first.
   */
  cursor?: string
  loading: boolean
  loadError: string
}

interface FolderBrowserDependencies {
  api: Pick<DriveApi, 'list'>
  scope: DriveScope
  /** Words a failure that has no message for the user. */
  failedText: string
}

/** Where a dialog stands that asks for a place in the drive, and the folders within it. */
export class FolderBrowserStore extends Store<FolderBrowserState> {
  private readonly loads = new LatestRun(this.signal)

  constructor(private readonly dependencies: FolderBrowserDependencies) {
    super({ scope: dependencies.scope, path: [], folders: [], loading: true, loadError: '' })
  }

  protected override onStart(): void {
    void this.load()
  }

  goTo(path: DrivePath, scope = this.state.scope): Promise<void> {
    // Cleared before loading, because `load` appends to the folders and continues from the cursor
    // that it finds.
    this.set({ scope, path, folders: [], cursor: undefined })
    return this.load()
  }

  /** Adds the next page. */
  async load(): Promise<void> {
    const { api, failedText } = this.dependencies
    const { scope, path, folders, cursor: before } = this.state
    const place = { parent_id: folderIdOf(path) ?? undefined, scope }
    this.set({ loading: true, loadError: '' })
    try {
      await this.loads.run(
        signal => api.list({ ...place, kind: 'folder', status: 'active', limit: pageSize, before }, signal),
        ({ items, next_cursor }) =>
          this.set({ folders: [...folders, ...items], cursor: next_cursor ?? undefined, loading: false }),
      )
    } catch (error) {
      // A cancelled request shows no error. The folders and cursor are kept, so calling `load`
      // again asks for the same page.
      this.set({ loading: false, loadError: isRequestCancelled(error) ? '' : failureText(error, failedText) })
    }
  }
}
