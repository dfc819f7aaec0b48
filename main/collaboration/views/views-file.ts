/*
 * Keeps an owner's views in one sealed file, as a single JSON array. Opening it loads the key that
 * reading and writing share; after forgetKey the object is of no more use, because that key is
 * wiped in place.
 */
import { join } from 'node:path'
import {
  type ConversationViewSnapshot,
  collaborationViewBytesLimit,
  validateConversationView,
} from '../../../common/collaboration/index.ts'
import { readFileBounded } from '../../../lib/files/read-bounded.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { loadCacheKey, openFrame, sealFrame } from '../cache-key.ts'

export const mostViews = 20

const comma = Buffer.from(',')

/** One owner's views on disk, sealed with a key of that owner. */
export class ViewsFile {
  private constructor(
    private readonly path: string,
    private readonly owner: string,
    private readonly key: Buffer,
  ) {}

  static async open(folder: string, owner: string, sealer: Sealer): Promise<ViewsFile> {
    const key = await loadCacheKey(join(folder, 'key.encrypted'), { owner }, sealer)
    return new ViewsFile(join(folder, 'views.encrypted'), owner, key)
  }

  async read(): Promise<ConversationViewSnapshot[]> {
    try {
      // The limit applies to the JSON alone, so the sealed file gets 4 KiB more for what sealing
      // adds.
      const frame = await readFileBounded(this.path, collaborationViewBytesLimit + 4 * KiB)
      const views: unknown = JSON.parse(String(openFrame(this.key, this.owner, frame)))
      // A list that is too long is dropped whole, while a single invalid view is left out and the
      // rest stay.
      return Array.isArray(views) && views.length <= mostViews ? views.filter(validateConversationView) : []
    } catch {
      // The service has all of it, so a damaged file only costs a slower first look.
      return []
    }
  }

  /** Takes the JSON of each. */
  write(views: Buffer[]): Promise<void> {
    // Views of 10 and 20 bytes make 33: both brackets and one comma are added. The trimming in
    // AccountViews counts the same way, so change both together.
    const list = [
      Buffer.from('['),
      ...views.flatMap((view, index) => (index > 0 ? [comma, view] : [view])),
      Buffer.from(']'),
    ]
    return writeAtomic(this.path, sealFrame(this.key, this.owner, Buffer.concat(list)))
  }

  forgetKey(): void {
    this.key.fill(0)
  }
}
