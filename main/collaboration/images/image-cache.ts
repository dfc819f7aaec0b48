import type { BusinessReply } from '../../../common/account/index.ts'
import { KeyedSingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { type CachedImage, imageOfReply } from './cached-image.ts'
import { type Budget, ImageFolder, type ImageFolderDependencies } from './image-folder.ts'

/**
 * One owner's images, in memory and sealed on disk. It doesn't know who may see what: the caller makes sure of that
 * before each read.
 */
export class ImageCache {
  /** The least recently used comes first. */
  private readonly hot = new Map<string, CachedImage>()
  private hotBytes = 0
  private clears = 0
  private readonly reads = new KeyedSingleFlight<CachedImage>()

  private constructor(
    private readonly folder: ImageFolder | undefined,
    private readonly memory: Budget,
  ) {}

  /** A folder that can't be opened leaves a cache that lives in memory alone. */
  static async open(dependencies: ImageFolderDependencies & { memory: Budget }): Promise<ImageCache> {
    return new ImageCache(await ImageFolder.open(dependencies).catch(() => undefined), dependencies.memory)
  }

  /** Reads of one path that overlap share one download. */
  read(path: string, download: () => Promise<BusinessReply>): Promise<CachedImage> {
    return this.reads.run(path, () => this.findOrDownload(path, download))
  }

  async find(path: string): Promise<CachedImage | undefined> {
    const clears = this.clears
    const image = this.hot.get(path) ?? (await this.folder?.find(path))
    if (!image || clears !== this.clears) return undefined
    this.keepHot(image)
    return image
  }

  /** Counts as a use, which keeps the image on disk for longer. */
  touch(path: string): void {
    this.folder?.touch(path)
  }

  keep(image: CachedImage): void {
    this.folder?.keep(image)
    this.keepHot(image)
  }

  newestFirst(): { path: string; bytes: number }[] {
    return this.folder?.newestFirst() ?? []
  }

  forget(path: string): void {
    this.dropHot(path)
    this.folder?.forget(path)
  }

  /** Resolves once nothing is left on disk. */
  async clear(): Promise<void> {
    this.clears++
    this.hot.clear()
    this.hotBytes = 0
    await this.folder?.clear()
  }

  async close(): Promise<void> {
    await this.folder?.close()
  }

  private async findOrDownload(path: string, download: () => Promise<BusinessReply>): Promise<CachedImage> {
    const kept = await this.find(path)
    const image = kept ?? imageOfReply(path, await download())
    if (kept) this.touch(path)
    else this.keep(image)
    return image
  }

  private keepHot(image: CachedImage): void {
    this.dropHot(image.path)
    if (image.bytes.length > this.memory.bytes) return
    this.hot.set(image.path, image)
    this.hotBytes += image.bytes.length
    for (const path of this.hot.keys()) {
      if (this.hotBytes <= this.memory.bytes && this.hot.size <= this.memory.entries) return
      this.dropHot(path)
    }
  }

  private dropHot(path: string): void {
    this.hotBytes -= this.hot.get(path)?.bytes.length ?? 0
    this.hot.delete(path)
  }
}
