import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { ProjectFileListPage } from '../../../common/files/index.ts'
import { dropOldest } from '../../../lib/pure/ring.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'

type Listing = Pick<ProjectFileListPage, 'entries' | 'nextOffset'>

/** The beginning of each project's top folder, by project id. */
export type FirstPages = Map<string, Listing>

interface FilesState extends Listing {
  /** Empty for the project's own folder. */
  directory: string
  loading: boolean
  error: string
  /** Without a `text` while it is being read. */
  preview: { path: string; text?: string } | null
}

const maxCachedProjects = 50
const failure = '文件读取失败'

export class ProjectFilesStore extends Store<FilesState> {
  private readonly listings = new LatestRun(this.signal)
  private readonly previews = new LatestRun(this.signal)

  constructor(
    private readonly desktop: DesktopApi,
    private readonly projectId: string,
    private readonly cache: FirstPages,
  ) {
    const listing = cache.get(projectId) ?? { entries: [], nextOffset: null }
    super({ ...listing, directory: '', loading: true, error: '', preview: null })
  }

  protected override onStart(): void {
    void this.list()
  }

  openDirectory(directory: string): Promise<void> {
    this.closePreview()
    this.set({ directory, entries: [], nextOffset: null })
    return this.list()
  }

  openParent(): Promise<void> {
    return this.openDirectory(this.state.directory.split('/').slice(0, -1).join('/'))
  }

  list(offset = 0): Promise<void> {
    const { desktop, projectId } = this
    const path = this.state.directory
    this.set({ loading: true, error: '' })
    return this.listings.run(
      () => askDesktop(() => desktop.fileAction({ kind: 'list', projectId, path, offset }), failure),
      result => {
        if (result.ok) this.show(result.value, offset)
        else this.set({ loading: false, error: result.message || failure })
      },
    )
  }

  preview(path: string): Promise<void> {
    this.set({ preview: { path }, error: '' })
    return this.previews.run(
      () => askDesktop(() => this.desktop.fileAction({ kind: 'read', projectId: this.projectId, path }), failure),
      result => {
        if (!result.ok) return this.set({ preview: null, error: result.message || failure })
        this.set({ preview: { path, text: result.value.text ?? '此文件请在完整文件视图中打开。' } })
      },
    )
  }

  closePreview(): void {
    this.previews.abort()
    this.set({ preview: null })
  }

  private show(listing: Listing, offset: number): void {
    const entries = offset > 0 ? [...this.state.entries, ...listing.entries] : listing.entries
    this.set({ entries, nextOffset: listing.nextOffset, loading: false })
    if (offset > 0 || this.state.directory) return
    this.cache.delete(this.projectId)
    this.cache.set(this.projectId, listing)
    dropOldest(this.cache, maxCachedProjects)
  }
}
