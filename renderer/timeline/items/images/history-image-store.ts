import type { InspectedImage } from '../../../../common/conversation/index.ts'
import { matches } from '../../../../lib/pure/records.ts'
import { Store } from '../../../base/index.ts'

export type LoadImage = () => Promise<InspectedImage>

interface HistoryImageDependencies {
  load: LoadImage
  /** Rejects when the data is no picture. */
  decode: (dataURL: string) => Promise<void>
}

interface HistoryImageState {
  image: InspectedImage | undefined
  failed: boolean
}

/** Before the second and the third attempt: the picture may not have been captured yet. */
const historyImageRetryDelays = [500, 1500]
const attemptTimeoutMs = 10_000

/** Loads the picture that a tool showed, in at most three attempts for the life of its view. */
export class HistoryImageStore extends Store<HistoryImageState> {
  private attempts = 0

  constructor(private readonly dependencies: HistoryImageDependencies) {
    super({ image: undefined, failed: false })
  }

  protected override onStart(): void {
    void this.attempt()
  }

  /** For a picture that was loaded and then couldn't be shown. */
  readonly discard = (): void => {
    if (!this.state.image) return
    this.set({ image: undefined })
    this.retry()
  }

  private retry(): void {
    const delayMs = historyImageRetryDelays[this.attempts - 1]
    if (delayMs === undefined) this.set({ failed: true })
    else this.timers.after(delayMs, () => void this.attempt())
  }

  private async attempt(): Promise<void> {
    this.attempts++
    try {
      this.set({ image: await this.withinTime(this.loadHistoryImage()) })
    } catch {
      this.retry()
    }
  }

  private async loadHistoryImage(): Promise<InspectedImage> {
    const image = await this.dependencies.load()
    if (!matches(image.dataURL, /^data:image\//)) throw new Error('Image unavailable')
    this.signal.throwIfAborted()
    await this.dependencies.decode(image.dataURL)
    return image
  }

  private withinTime<Result>(work: Promise<Result>): Promise<Result> {
    return new Promise((resolve, reject) => {
      const cancel = this.timers.after(attemptTimeoutMs, () => reject(new Error('Image load timed out')))
      void work.then(resolve, reject).finally(cancel)
    })
  }
}
