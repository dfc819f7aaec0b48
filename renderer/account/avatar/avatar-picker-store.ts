/*
 * Keeps the state of the avatar dialog and runs its slow steps: the library check at the start,
 * the reading of a picked file, and the save. A picture in `source` takes precedence over
 * `chosenId`: while there is one, confirming cuts and uploads it, otherwise the built-in id is
 * saved. `running` is the lock between reading and saving, so neither starts while the other is
 * under way. The store owns `source`, and releases it when the user drops it or the view ends.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { Store } from '../../base/index.ts'
import { isAvatarLibraryAvailable } from './avatar-library-check.ts'
import { type AvatarCategory, builtinAvatars, pickRandomAvatar } from './builtin-avatars.ts'
import { type CropState, centredCrop, cropGeometry, cropViewEdge } from './crop-geometry.ts'
import { type CropSource, loadCropImage } from './crop-source.ts'
import type { AvatarChoice } from './save-avatar-choice.ts'

interface AvatarPickerState {
  chosenId?: string
  category: AvatarCategory
  library: 'unknown' | 'available' | 'unavailable'
  running?: 'reading' | 'saving'
  error?: string
  /** While there is one, the picker frames it instead of showing the library. */
  source?: CropSource
  crop: CropState
}

/**
 * A framed picture can be confirmed even without the library. A built-in id needs 'available', so
 * with 'lab-v1-03' chosen this stays false while the library is still 'unknown'.
 */
export function canConfirm({ running, source, chosenId, library }: AvatarPickerState): boolean {
  return !running && (source !== undefined || (chosenId !== undefined && library === 'available'))
}

export class AvatarPickerStore extends Store<AvatarPickerState> {
  constructor(
    private readonly desktop: DesktopApi,
    chosenId: string | undefined,
    private readonly loadPicture = loadCropImage,
  ) {
    super({ chosenId, category: 'all', library: 'unknown', crop: centredCrop })
  }

  protected override onStart(): void {
    void this.checkLibrary()
    // The state is read when the callback runs, so the picture held at that time is released, not
    // the one held at the start, which is none.
    this.endWithView(() => this.state.source?.release())
  }

  showCategory(category: AvatarCategory): void {
    this.set({ category })
  }

  choose(chosenId: string): void {
    this.set({ chosenId })
  }

  chooseAtRandom(): void {
    const { chosenId, category } = this.state
    const pick = pickRandomAvatar(builtinAvatars, chosenId, Math.random)
    // The pick ignores the category, so one from elsewhere switches the filter to 'all'. With
    // 'life' shown, 'lab-v1-14' keeps 'life', but 'lab-v1-29' is of 'lab' and leads to 'all'.
    this.set({ chosenId: pick?.id, category: category === pick?.category ? category : 'all' })
  }

  async readPicture(file: File): Promise<void> {
    if (this.state.running) return
    this.set({ running: 'reading', error: undefined })
    try {
      const source = await this.loadPicture(file)
      // A picture that is ready after the view has ended never enters the state, so it must be
      // released here or its object URL would stay.
      if (this.ended) source.release()
      else this.set({ source, crop: centredCrop })
    } catch (error) {
      this.set({ error: failureText(error, '这张图片暂时无法读取，请重新选择。') })
    }
    this.set({ running: undefined })
  }

  dropPicture(): void {
    this.state.source?.release()
    this.set({ source: undefined, error: undefined })
  }

  /** The offsets stay as they are, so that zooming out and in again comes back to the same place. */
  zoomTo(zoom: number): void {
    this.set({ crop: { ...this.state.crop, zoom } })
  }

  moveTo(offsetX: number, offsetY: number): void {
    const { source, crop, running } = this.state
    if (!source || running) return
    // Stores the clamped offsets. For a picture of 800 × 400 at zoom 1 the limit is 200 × 0.7 =
    // 140 view pixels, so an offset of 500 is kept as 140.
    const { zoom, x, y } = cropGeometry(source, cropViewEdge, { zoom: crop.zoom, x: offsetX, y: offsetY })
    this.set({ crop: { zoom, x, y } })
  }

  /** Returns whether the picker is done. After a failure choice and framing are kept for another try. */
  async confirm(save: (choice: AvatarChoice) => Promise<unknown>): Promise<boolean> {
    if (!canConfirm(this.state)) return false
    // Taken before the first wait, so a choice or zoom that changes during the save doesn't alter
    // what is sent.
    const { source, crop, chosenId } = this.state
    this.set({ running: 'saving', error: undefined })
    try {
      if (source) await save({ kind: 'upload', blob: await source.cut(crop) })
      else if (chosenId) await save({ kind: 'builtin', id: chosenId })
      // False after a save that succeeded once the view was gone, since there is no dialog left to
      // close.
      return !this.ended
    } catch (error) {
      this.set({ error: failureText(error, '头像未保存，请重试。') })
      return false
    } finally {
      this.set({ running: undefined })
    }
  }

  private async checkLibrary(): Promise<void> {
    this.set({ library: (await isAvatarLibraryAvailable(this.desktop)) ? 'available' : 'unavailable' })
  }
}
