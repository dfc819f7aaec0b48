/*
 * Holds the state behind one project's file browser: the current folder, the rows loaded so far
 * and an optional preview. Listings and previews run on separate LatestRun instances, so closing a
 * preview leaves a listing under way alone. The first page of the top folder goes into a cache
 * shared between stores.
 */
import { keepNewest } from '../../../lib/pure/ring.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { LatestRun, Store } from '../../base/index.ts'
import { type Listing, type ProjectFileSource, readFailure } from './project-file-source.ts'

/** The beginning of each project's top folder, by project key. */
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

export class ProjectFilesStore extends Store<FilesState> {
  private readonly listings = new LatestRun(this.signal)
  private readonly previews = new LatestRun(this.signal)

  constructor(
    private readonly source: ProjectFileSource,
    private readonly projectKey: string,
    private readonly cache: FirstPages,
  ) {
    // A cached page is shown at once, yet loading starts as true because onStart lists the folder
    // again.
    const listing = cache.get(projectKey) ?? { entries: [], nextOffset: null }
    super({ ...listing, directory: '', loading: true, error: '', preview: null })
  }

  protected override onStart(): void {
    void this.list()
  }

  openDirectory(directory: string): Promise<void> {
    this.closePreview()
    // The folder must be set before list() runs, which reads it from the state. The old rows go at
    // the same time, so they never stand under the new folder's name.
    this.set({ directory, entries: [], nextOffset: null })
    return this.list()
  }

  openParent(): Promise<void> {
    // 'src/app' becomes 'src', and 'src' becomes '', the project's own folder.
    return this.openDirectory(this.state.directory.split('/').slice(0, -1).join('/'))
  }

  list(offset = 0): Promise<void> {
    this.set({ loading: true, error: '' })
    return this.listings
      .run(
        signal => this.source.list(this.state.directory, offset, signal),
        listing => this.show(listing, offset),
      )
      .catch(failure => this.set({ loading: false, error: failureText(failure, readFailure) }))
  }

  preview(path: string): Promise<void> {
    this.set({ preview: { path }, error: '' })
    return this.previews
      .run(
        signal => this.source.read(path, signal),
        ({ text }) => this.set({ preview: { path, text: text ?? '此文件请在完整文件视图中打开。' } }),
      )
      .catch(failure => this.set({ preview: null, error: failureText(failure, readFailure) }))
  }

  closePreview(): void {
    // Aborted first, so that a read still under way does not bring the closed preview back.
    this.previews.abort()
    this.set({ preview: null })
  }

  private show(listing: Listing, offset: number): void {
    // A reply for offset 0 replaces the rows, as on a refresh; one for offset 200 is added after
    // those already loaded.
    const entries = offset > 0 ? [...this.state.entries, ...listing.entries] : listing.entries
    this.set({ entries, nextOffset: listing.nextOffset, loading: false })
    // Later pages and subfolders stay out of the cache, since a new store always starts at the
    // beginning of the top folder.
    if (offset > 0 || this.state.directory) return
    keepNewest(this.cache, this.projectKey, listing, maxCachedProjects)
  }
}
