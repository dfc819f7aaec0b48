/*
 * Keeps an account's drafts as one sealed JSON file that is read whole and written whole. A change
 * is therefore a read, a new object and a write, and callers must not let two such rounds overlap,
 * or the later write would drop what the earlier one added.
 */
import { readFile, stat } from 'node:fs/promises'
import { DesktopError } from '../../../common/errors/index.ts'
import type { Fence } from '../../../common/fence.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { parseJson } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { parseDrafts, type ResearchGroupDrafts } from './draft-rules.ts'

const maxFileBytes = 2 * MiB

const tooLarge = () => new DesktopError('DRAFT_LIMIT', '草稿存储超出限制。')

/** One account's drafts, for the length of one operation. Every step fails once that account has left. */
export class DraftsFile {
  constructor(
    private readonly path: string,
    private readonly sealer: Sealer,
    readonly fence: Fence,
  ) {}

  read(): Promise<ResearchGroupDrafts> {
    return this.fence.after(this.open())
  }

  async write(drafts: ResearchGroupDrafts): Promise<void> {
    const sealed = await this.fence.after(this.sealer.encrypt(JSON.stringify(drafts)))
    // It could never be read again.
    if (sealed.length > maxFileBytes) throw tooLarge()
    await this.fence.after(writeAtomic(this.path, sealed))
  }

  private async open(): Promise<ResearchGroupDrafts> {
    const stats = await unlessMissing(stat(this.path))
    // Only a missing file counts as having no drafts. An oversized or unreadable one throws, which
    // stops the caller before its write could replace it.
    if (!stats) return {}
    if (stats.size > maxFileBytes) throw tooLarge()
    return parseDrafts(parseJson(await this.sealer.decrypt(await readFile(this.path))))
  }
}
