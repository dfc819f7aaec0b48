/*
 * Previews and downloads the files of a received share through the desktop bridge. Both go through
 * one method, which refuses to start while another request is busy, reads the account revision,
 * asks the desktop and merges the answer into the state. A change of account aborts the request
 * and clears what was shown.
 */
import type { PreviewFile } from '../../../common/files/index.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { askDesktopOrThrow, LatestRun, onWindowEvent, Store } from '../../base/index.ts'
import { readRevision } from '../share-requests.ts'
import type { SharePlace } from './read-share.ts'

interface SharedFilesState {
  preview?: PreviewFile
  busy: boolean
  saved: boolean
  error: string
}

type FileRequest = SharePlace & { artifactId: string; revision: number }

/** One file at a time. The main process fetches it and checks its digest. */
export class SharedFilesStore extends Store<SharedFilesState> {
  private readonly actions = new LatestRun(this.signal)

  constructor(private readonly place: SharePlace) {
    super({ busy: false, saved: false, error: '' })
  }

  protected override onStart(): void {
    this.endWithView(
      onWindowEvent('vrd:account-changed', () => {
        this.actions.abort()
        // Busy is reset here too, so that the next request is not turned away.
        this.set({ preview: undefined, error: '', busy: false })
      }),
    )
  }

  preview(artifactId: string): Promise<void> {
    // While busy, the request below would be ignored, and closing the preview would leave the user
    // with nothing.
    if (!this.state.busy) this.closePreview()
    return this.act(artifactId, async request => {
      const { file } = await askDesktopOrThrow(() => window.desktop.share({ kind: 'preview-file', ...request }))
      return { preview: file }
    })
  }

  download(artifactId: string): Promise<void> {
    // The answer is merged into the state as it comes, so its fields have to be fields of the
    // state.
    return this.act(artifactId, request =>
      askDesktopOrThrow(() => window.desktop.share({ kind: 'download-file', ...request })),
    )
  }

  closePreview(): void {
    this.set({ preview: undefined })
  }

  private async act(artifactId: string, ask: (request: FileRequest) => Promise<Partial<SharedFilesState>>) {
    // A second request is dropped, not queued.
    if (this.state.busy) return
    this.set({ busy: true, saved: false, error: '' })
    try {
      await this.actions.run(
        async signal => {
          const revision = await readRevision('请先登录。')
          // The account may have changed while the revision was read. This stops the run before
          // the file is asked for.
          signal.throwIfAborted()
          return ask({ ...this.place, artifactId, revision })
        },
        outcome => this.set({ ...outcome, busy: false }),
      )
    } catch (failure) {
      this.set({ error: failureText(failure, '文件暂不可用。'), busy: false })
    }
  }
}
