/*
 * Holds the state of one file preview: access, content, and the progress of a download or a save.
 * Once started it follows a media lease: each change of the lease cancels the load under way and
 * clears the content, and an allowed lease begins a new load. Downloads and saves run beside this
 * and share one field for the latest failure.
 */
import { Store } from '../../base/index.ts'
import { downloadCollaborationFile } from '../content/file-transfers.ts'
import type { CollaborationFileEntry } from '../history/file-entries.ts'
import { MediaLeaseKeeper } from '../media/media-lease-keeper.ts'
import { loadPreview, type PreviewContent } from './load-preview.ts'

export interface FilePreviewState {
  access: MediaLeaseKeeper['state']['status']
  content?: PreviewContent
  loadFailed: boolean
  downloading: boolean
  saving: boolean
  saved: boolean
  failedAction?: 'download' | 'save'
}

interface FilePreviewDependencies {
  entry: CollaborationFileEntry
  /** The gallery loads the picture, so only the lease is kept here. */
  isPrepared: boolean
  onAccountChange: () => void
}

/** One look at one file: nothing is fetched before its lease, and nothing is kept beyond it. */
export class FilePreviewStore extends Store<FilePreviewState> {
  private readonly lease: MediaLeaseKeeper
  private loading: AbortController | undefined

  constructor(private readonly dependencies: FilePreviewDependencies) {
    const { entry, onAccountChange } = dependencies
    // Kept in a local first, because super() needs its status and `this` can't be used before
    // super() has run.
    const lease = new MediaLeaseKeeper([entry.content_path, entry.preview_path], onAccountChange)
    super({ access: lease.state.status, loadFailed: false, downloading: false, saving: false, saved: false })
    this.lease = lease
  }

  protected override onStart(): void {
    this.endWithView(
      this.lease.start(),
      this.lease.subscribe(() => this.followLease()),
      () => this.loading?.abort(),
    )
    // Applies the status held right now, so a lease that is already allowed needn't wait for a
    // change.
    this.followLease()
  }

  /** `signal` is the dialog's: a download goes on while the user pages to the next picture. */
  async download(name: string, signal?: AbortSignal): Promise<void> {
    if (this.state.downloading) return
    this.set({ downloading: true, failedAction: undefined })
    await downloadCollaborationFile(this.dependencies.entry, { name, signal }).catch(() =>
      this.set({ failedAction: 'download' }),
    )
    this.set({ downloading: false })
  }

  async save(saveToDrive: () => Promise<unknown>): Promise<void> {
    // A failed save leaves `saved` false, so it can be tried again, while a successful one makes
    // further calls do nothing.
    if (this.state.saving || this.state.saved) return
    this.set({ saving: true, failedAction: undefined })
    await saveToDrive().then(
      () => this.set({ saving: false, saved: true }),
      () => this.set({ saving: false, failedAction: 'save' }),
    )
  }

  private followLease(): void {
    const access = this.lease.state.status
    this.loading?.abort()
    this.set({ access, content: undefined, loadFailed: false })
    if (access !== 'allowed' || this.dependencies.isPrepared) return
    this.loading = new AbortController()
    // Each load checks the signal it began with, since this.loading may belong to a newer load by
    // the time it settles. A late result is thus dropped and can't overwrite the newer state.
    const { signal } = this.loading
    loadPreview(this.dependencies.entry, signal).then(
      content => !signal.aborted && this.set({ content }),
      () => !signal.aborted && this.set({ loadFailed: true }),
    )
  }
}
