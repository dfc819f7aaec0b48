import * as v from 'valibot'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { hasCode } from '../../../common/errors/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { dropOldest } from '../../../lib/pure/ring.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'

const listingSchema = v.object({
  entries: v.array(v.object({ name: v.string(), path: v.string(), kind: v.string() })),
  nextOffset: v.nullish(v.number(), null),
})

type Listing = v.InferOutput<typeof listingSchema>

/** The beginning of each project's top folder, by project id. */
export type FirstPages = Map<string, Listing>

interface FilesState extends Listing {
  /** Empty for the project's own folder. */
  directory: string
  loading: boolean
  error: string
  /** Without a `text` while it is being read. */
  preview: { path: string; text?: string } | null
  /** False when the desktop has no file service. */
  available: boolean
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
    super({ ...listing, directory: '', loading: true, error: '', preview: null, available: true })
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
        const listing = v.safeParse(listingSchema, result.ok && result.value)
        if (listing.success) this.show(listing.output, offset)
        else if (hasCode(result, 'CHANNEL_NOT_BUILT')) this.set({ loading: false, available: false })
        else this.set({ loading: false, error: (!result.ok && result.message) || failure })
      },
    )
  }

  preview(path: string): Promise<void> {
    this.set({ preview: { path }, error: '' })
    return this.previews.run(
      () => askDesktop(() => this.desktop.fileAction({ kind: 'read', projectId: this.projectId, path }), failure),
      result => {
        if (!result.ok) return this.set({ preview: null, error: result.message || failure })
        const { text } = fieldsOf(result.value)
        this.set({ preview: { path, text: typeof text === 'string' ? text : '此文件请在完整文件视图中打开。' } })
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
