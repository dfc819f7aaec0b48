import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import type { FileAccess } from '../file-access.ts'

interface ShownPicture {
  path: string
  diskStamp?: string
  show: (dataURL: string) => void
}

/** Reading anything else may convert a document or index a sequence. */
const picturePath = /\.(?:png|jpe?g|gif|webp|svg|bmp|ico|avif)$/i

/** The project's pictures that stand in a text. They are kept up with the disk, as the open files are. */
export class TextPictures {
  private readonly shown = new Set<ShownPicture>()
  /** A report may name more pictures than the main process reads at once. */
  private readonly reads = new SerialQueue()

  constructor(private readonly access: FileAccess) {}

  follow(path: string, show: (dataURL: string) => void): () => void {
    const picture = { path, show }
    if (picturePath.test(path)) this.shown.add(picture)
    void this.update(picture)
    return () => void this.shown.delete(picture)
  }

  /** Never rejects. */
  async check(): Promise<void> {
    for (const picture of this.shown) await this.update(picture)
  }

  private update(picture: ShownPicture): Promise<void> {
    return this.reads.run(async () => {
      const { path } = picture
      if (!this.shown.has(picture)) return
      try {
        const { diskStamp } = await this.access.requestFileAction('stat', { path })
        if (diskStamp === picture.diskStamp) return
        const { dataURL } = await this.access.requestFileAction('read', { path })
        picture.diskStamp = diskStamp
        if (dataURL) picture.show(dataURL)
      } catch {
        // The text keeps what it shows, be it the last picture or only its description.
      }
    })
  }
}
