/*
 * Shows one image of a received share, reading it when the view first comes near. The component
 * owns an ImageStore, whose read passes through three states: started, then a data URL or a
 * failure. The same read serves the retry button. A change of account aborts the reading and takes
 * the picture away.
 */
import type { ReceivedFile } from '../../../common/sharing/index.ts'
import { LatestRun, onWindowEvent, Store, useFirstNear, useOwnedStore, useStore } from '../../base/index.ts'
import { Button } from '../../ui/index.ts'
import { ShareImageThumb } from '../parts/share-image-thumb.tsx'
import { readShareImage, type SharePlace, type ShareReadFailure, shareReadFailure } from './read-share.ts'

interface ReceivedShareImageProps {
  place: SharePlace
  file: ReceivedFile
}

class ImageStore extends Store<{ started: boolean; dataURL?: string; failure?: ShareReadFailure }> {
  private readonly reads = new LatestRun(this.signal)

  constructor(private readonly image: ReceivedShareImageProps) {
    super({ started: false })
  }

  protected override onStart(): void {
    this.endWithView(
      onWindowEvent('vrd:account-changed', () => {
        // Aborted before the picture is cleared, so that a reading under the former account does
        // not put one back.
        this.reads.abort()
        this.set({ dataURL: undefined })
      }),
    )
  }

  /**
   * An arrow field, because it is handed over unbound both to the hook and to the button.
   */
  readonly read = async (): Promise<void> => {
    // Clearing the old failure also hides the retry button while the new attempt runs.
    this.set({ started: true, dataURL: undefined, failure: undefined })
    await this.reads
      .run(
        signal => readShareImage(this.image.place, this.image.file, signal),
        dataURL => this.set({ dataURL }),
      )
      .catch(error => this.set({ failure: shareReadFailure(error) }))
  }
}

/** Fetched only when it comes near the view. Another picture needs another `key`. */
export function ReceivedShareImage(props: ReceivedShareImageProps) {
  const name = props.file.file_name
  // The store is created once and keeps the props of that moment, which is why a changed file
  // needs a new key.
  const image = useOwnedStore(() => new ImageStore(props))
  const { started, dataURL, failure } = useStore(image)
  const ref = useFirstNear<HTMLDivElement>(160, image.read)
  return (
    <div ref={ref} className="vrd-share-line">
      {dataURL ? (
        <ShareImageThumb name={name} dataURL={dataURL} />
      ) : (
        <small role="status">{failure?.message ?? `${name} · ${started ? '正在读取图片…' : '图片'}`}</small>
      )}
      {failure?.retry && (
        <Button size="sm" onClick={image.read}>
          重试图片
        </Button>
      )}
    </div>
  )
}
