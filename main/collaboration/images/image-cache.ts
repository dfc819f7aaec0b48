import type { BusinessReply } from '../../../common/account/index.ts'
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
  private readonly reads = new Map<string, Promise<CachedImage>>()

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
    const read = this.reads.get(path) ?? this.findOrDownload(path, download).finally(() => this.reads.delete(path))
    this.reads.set(path, read)
    return read
  }

  async close(): Promise<void> {
    await this.folder?.close()
  }

  private async findOrDownload(path: string, download: () => Promise<BusinessReply>): Promise<CachedImage> {
    const kept = this.hot.get(path) ?? (await this.folder?.find(path))
    const image = kept ?? imageOfReply(path, await download())
    if (kept) this.folder?.touch(path)
    else this.folder?.keep(image)
    this.keepHot(image)
    return image
  }

  private keepHot(image: CachedImage): void {
    if (image.bytes.length > this.memory.bytes) return
    if (!this.hot.delete(image.path)) this.hotBytes += image.bytes.length
    this.hot.set(image.path, image)
    for (const { path, bytes } of this.hot.values()) {
      if (this.hotBytes <= this.memory.bytes && this.hot.size <= this.memory.entries) return
      this.hot.delete(path)
      this.hotBytes -= bytes.length
    }
  }
}
