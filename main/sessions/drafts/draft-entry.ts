import { readFile, rename, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Fence } from '../../../common/fence.ts'
import { keepUnreadableCopy, unreadableCopyPath } from '../../../lib/files/keep-unreadable-copy.ts'
import type { PiecewiseSealer } from '../../../lib/files/sealed-store.ts'
import { syncDirectory } from '../../../lib/files/sync-directory.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { isDamagedFileError } from '../../core/index.ts'
import { admitValue, type KeyRule } from './draft-keys.ts'
import { referredIds, StagedFiles } from './staged-files.ts'

/** The account that a request was made for. */
export interface DraftAccount {
  folder: string
  fence: Fence
  /** Fails, after the wait, when the account has changed. */
  sealer: PiecewiseSealer
  clock: Clock
}

/** The files of one key, for the length of one request. */
export class DraftEntry {
  readonly staged: StagedFiles
  private readonly path: string

  constructor(
    private readonly account: DraftAccount,
    key: string,
    readonly rule: KeyRule,
  ) {
    this.path = join(account.folder, `${key}.encrypted`)
    this.staged = new StagedFiles(join(account.folder, `${key}.attachments`), account.sealer)
  }

  /** Returns null when nothing is stored, or nothing that the key's readers could go on with. */
  async read(): Promise<unknown> {
    const { isUsable } = this.rule
    if (!isUsable) return this.open()
    try {
      const value = await this.open()
      if (value === null || isUsable(value)) return value
    } catch (error) {
      if (!isDamagedFileError(error)) throw error
    }
    this.account.fence.check()
    console.error(`What was stored in ${basename(this.path)} was damaged, and has been put aside.`)
    await this.staged.keepCopy()
    await unlessMissing(rename(this.path, unreadableCopyPath(this.path)))
    return null
  }

  async write(value: unknown): Promise<void> {
    const { sealer, fence, clock } = this.account
    const text = admitValue(this.rule, value)
    const lastCheck = async () => {
      await this.keepCopyIfUnreadable()
      fence.check()
    }
    await writeAtomic(this.path, await sealer.encrypt(text), { lastCheck })
    await this.syncIfDurable()
    // The value is saved, and must not be reported as lost. The next write sweeps again.
    await this.staged.sweep(referredIds(text), clock.now()).catch(() => {})
  }

  async clear(): Promise<void> {
    await this.keepCopyIfUnreadable()
    await rm(this.path, { force: true })
    await this.staged.removeAll()
    await this.syncIfDurable()
  }

  async discardFile(id: string): Promise<void> {
    if (!referredIds(JSON.stringify(await this.read())).has(id)) await this.staged.remove(id)
  }

  /** A view that couldn't read its draft starts with an empty one, and soon saves or clears that. */
  private async keepCopyIfUnreadable(): Promise<void> {
    try {
      await this.read()
    } catch {
      this.account.fence.check()
      await this.staged.keepCopy()
      await keepUnreadableCopy(this.path)
    }
  }

  private async open(): Promise<unknown> {
    const sealed = await unlessMissing(readFile(this.path))
    return sealed ? JSON.parse(await this.account.sealer.decrypt(sealed)) : null
  }

  private async syncIfDurable(): Promise<void> {
    if (this.rule.durable) await unlessMissing(syncDirectory(this.account.folder))
  }
}
