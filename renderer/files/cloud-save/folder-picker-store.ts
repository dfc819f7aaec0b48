import { allowsWriting, type DriveNode, type DriveNodeList, type DriveScope } from '../../../common/drive/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { type DesktopRequestClient, LatestRun, Store } from '../../base/index.ts'

interface FolderPickerState {
  scope: DriveScope
  /** From the root down to the folder that is shown. */
  ancestors: DriveNode[]
  folders: DriveNode[]
  nextCursor: string | null
  loading: boolean
  creating: boolean
  newFolderName: string
  error: string
}

type Requests = Pick<typeof DesktopRequestClient, 'get' | 'post'>

const pageSize = 100

/** Walks the drive's folders, own and shared, to find the place for a copy. */
export class FolderPickerStore extends Store<FolderPickerState> {
  private readonly listings = new LatestRun(this.signal)

  constructor(private readonly requests: Requests) {
    const listing = { folders: [], nextCursor: null, loading: true, error: '' }
    super({ ...listing, scope: 'owned', ancestors: [], creating: false, newFolderName: '' })
  }

  protected override onStart(): void {
    void this.show('owned', [])
  }

  get parentId(): string | null {
    return this.state.ancestors.at(-1)?.id ?? null
  }

  get isReadOnly(): boolean {
    const { scope, ancestors } = this.state
    return scope === 'shared' && !allowsWriting(ancestors.at(-1)?.effective_permission)
  }

  show(scope: DriveScope, ancestors: DriveNode[]): Promise<void> {
    this.set({ scope, ancestors, folders: [], nextCursor: null })
    return this.loadMore()
  }

  reload(): Promise<void> {
    return this.show(this.state.scope, this.state.ancestors)
  }

  async loadMore(): Promise<void> {
    const { scope, folders, nextCursor: before } = this.state
    const params = { parent_id: this.parentId, kind: 'folder', status: 'active', scope, limit: pageSize, before }
    this.set({ loading: true, error: '' })
    try {
      await this.listings.run(
        signal => this.requests.get('/v1/drive/nodes', { params, signal }) as Promise<Partial<DriveNodeList>>,
        ({ items = [], next_cursor: nextCursor = null }) =>
          this.set({ folders: [...folders, ...items], nextCursor, loading: false }),
      )
    } catch (error) {
      this.set({ loading: false, error: failureText(error, '云盘目录加载失败。') })
    }
  }

  typeFolderName(newFolderName: string): void {
    this.set({ newFolderName, error: '' })
  }

  async createFolder(): Promise<void> {
    const { creating, loading, newFolderName } = this.state
    const name = newFolderName.trim()
    if (creating || loading) return
    if (!name) return this.set({ error: '请输入新文件夹名称。' })
    this.set({ creating: true })
    try {
      await this.requests.post('/v1/drive/folders', { operation_id: newId(), parent_id: this.parentId, name })
      this.set({ creating: false, newFolderName: '' })
      await this.reload()
    } catch (error) {
      this.set({ creating: false, error: failureText(error, '新建文件夹失败。') })
    }
  }
}
