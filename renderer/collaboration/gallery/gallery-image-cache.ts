/*
 * Keeps decoded gallery pictures by entry key and checks again, before handing out an old one,
 * that its message can still be read. A load creates or reuses a picture, waits until it is
 * decoded, and repeats the access check if it is due or demanded. Each picture owns an abort
 * controller and perhaps a handle on the shared image store, and both are let go when it is
 * dropped. A failed load removes its picture, so the next one starts afresh.
 */
import type { ConversationRef } from '../../../common/account/index.ts'
import { refusalStatus } from '../../base/index.ts'
import { readEntryAnew } from '../content/file-transfers.ts'
import { type CollaborationFileEntry, imageEntryKey } from '../history/file-entries.ts'
import type { ImageHandle } from '../media/image-store.ts'
import { acquireCollaborationImage, imagePriority, invalidateCollaborationImage } from '../media/window-media.ts'
import { objectUrlUntil } from '../preview/load-preview.ts'
import { fitsImageStore, needsDerivedImage } from '../preview/preview-kinds.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'

export const accessCheckEveryMs = 15_000
export const withdrawnText = '图片已撤回或不可访问。'

/** One picture, decoded, with the last time that its message was found to be readable. */
class GalleryImage {
  readonly ready: Promise<HTMLImageElement>
  private readonly holding = new AbortController()
  private handle: ImageHandle | undefined
  private checkedAt = 0

  constructor(
    private readonly conversation: ConversationRef,
    private readonly entry: CollaborationFileEntry,
    private background: boolean,
  ) {
    this.ready = this.decode()
  }

  get isCheckDue(): boolean {
    // A picture checked at 40,000 ms is due again from 55,000 ms.
    return performance.now() - this.checkedAt >= accessCheckEveryMs
  }

  promote(): void {
    // Covers a picture whose handle hasn't been acquired yet; the next line covers one that has
    // its handle.
    this.background = false
    this.handle?.promote(imagePriority(undefined))
  }

  /** Where the service refuses the message's context, getting the file is the proof, and the file is returned. */
  async validate(): Promise<Blob | undefined> {
    const { signal } = this.holding
    try {
      if (!(await readEntryAnew(this.conversation, this.entry, signal))) throw new Error(withdrawnText)
      return undefined
    } catch (error) {
      // Only a 403 leads to fetching the file as proof. Other failures, the withdrawn text among
      // them, go to the caller.
      if (refusalStatus(error) !== 403) throw error
      return await this.fetchFile()
    } finally {
      // Set when the check ends, so the interval doesn't include the time it took.
      this.checkedAt = performance.now()
    }
  }

  release(): void {
    this.holding.abort()
    this.handle?.release()
  }

  private async decode(): Promise<HTMLImageElement> {
    const file = await this.validate()
    const image = new Image()
    image.src = await this.address(file)
    await image.decode()
    return image
  }

  private async address(file: Blob | undefined): Promise<string> {
    const { entry } = this
    const { signal } = this.holding
    // A file that validation had to fetch is used directly, not fetched twice. The URL is tied to
    // the signal that `release` aborts.
    if (file || !fitsImageStore(entry)) return objectUrlUntil(signal, file ?? (await this.fetchFile()))
    // The picture may have been released during validation. A handle acquired after that would
    // have nobody left to release it.
    signal.throwIfAborted()
    const path = needsDerivedImage(entry) ? entry.preview_path : entry.content_path
    this.handle = acquireCollaborationImage(path ?? '', undefined, this.background)
    return this.handle.ready
  }

  private fetchFile(): Promise<Blob> {
    return CollaborationApi[needsDerivedImage(this.entry) ? 'filePreview' : 'fileContent'](
      this.entry,
      this.holding.signal,
    )
  }
}

/** The few pictures around the one that a gallery shows. */
export class GalleryImageCache {
  private readonly images = new Map<string, GalleryImage>()

  constructor(private readonly conversation: ConversationRef) {}

  async load(entry: CollaborationFileEntry, { reverify = false, background = false } = {}): Promise<HTMLImageElement> {
    const key = imageEntryKey(entry)
    const known = this.images.get(key)
    const image = known ?? new GalleryImage(this.conversation, entry, background)
    // Stored before anything is awaited, so that a second load of the same key joins this one.
    this.images.set(key, image)
    if (!background) image.promote()
    try {
      const element = await image.ready
      // A new picture has just been validated while decoding, so only one that was already here is
      // checked again.
      if (known && (reverify || image.isCheckDue)) await image.validate()
      return element
    } catch (error) {
      // A newer load of the same picture may have taken its place.
      if (this.images.get(key) === image) this.invalidate(entry)
      throw error
    }
  }

  retain(entries: CollaborationFileEntry[]): void {
    const wanted = new Set(entries.map(imageEntryKey))
    // Dropping a picture that is still loading aborts it. Its load then finds the key gone and
    // doesn't invalidate the shared image.
    for (const key of this.images.keys()) {
      if (!wanted.has(key)) this.drop(key)
    }
  }

  /**
   * Goes further than a drop: both paths are also invalidated in the shared image store, so a
   * later load can't reuse what is held there.
   */
  invalidate(entry: CollaborationFileEntry): void {
    this.drop(imageEntryKey(entry))
    for (const path of [entry.content_path, entry.preview_path]) {
      if (path) invalidateCollaborationImage(path)
    }
  }

  private drop(key: string): void {
    this.images.get(key)?.release()
    this.images.delete(key)
  }
}
