/*
 * Keeps the files that belong to one key's value, each sealed under a new id in that key's folder.
 * `stage` checks and writes a file and answers with a reference, which the caller puts into its
 * value; `read` takes the id from such a reference. No list of files in use is kept here:
 * `referredIds` finds them in the JSON text of the value, and `sweep` removes the others once they
 * are old enough.
 */
import { cp, open, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import * as v from 'valibot'
import type { AttachmentReference, DraftFile } from '../../../common/drafts/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { unreadableCopyPath } from '../../../lib/files/keep-unreadable-copy.ts'
import type { PiecewiseSealer } from '../../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { type KeyRule, maxDraftSize } from './draft-keys.ts'
import { parseStagedText, StagedTextReader, stagedTextOf } from './staged-text.ts'

/** A file is staged before the value that refers to it is written, so an unreferred one isn't litter at once. */
const graceMs = 24 * 60 * 60 * 1000

/**
 * The id becomes a file name. The pattern has no dots or slashes, so the path can't leave the
 * folder.
 */
const referenceSchema = v.object({ __vrdFileRef: v.pipe(v.string(), v.regex(/^[a-f0-9-]{36}$/)) })
const fileSchema = v.object({
  name: v.pipe(v.string(), v.maxLength(500)),
  type: v.pipe(v.string(), v.maxLength(200)),
  bytes: v.pipe(v.instance(Uint8Array), v.minLength(1), v.maxLength(maxDraftSize)),
})

export function stagedIdOf(reference: unknown): string {
  if (!v.is(referenceSchema, reference)) throw invalidInput('无效的附件引用。')
  return reference.__vrdFileRef
}

/** The staged files that a value refers to, at whatever depth. */
export function referredIds(jsonText: string): Set<string> {
  // Searches the text instead of walking the value. Quotes within a string are escaped in JSON, so
  // a reference that is merely quoted there doesn't match. Without a match this is null, which
  // makes an empty set.
  return new Set(jsonText.match(/(?<="__vrdFileRef":")[a-f0-9-]{36}(?=")/g))
}

/** The attachments folder of one key. */
export class StagedFiles {
  constructor(
    private readonly folder: string,
    private readonly sealer: PiecewiseSealer,
  ) {}

  async stage(file: unknown, { fileLimit }: KeyRule): Promise<AttachmentReference> {
    const given = fieldsOf(file).bytes
    // Comes before the general check so that the key's own refusal is given: with a limit of 20
    // MiB, a file of 21 MiB would pass the schema.
    if (fileLimit && given instanceof Uint8Array && given.length > fileLimit.bytes) {
      throw new DesktopError('DRAFT_LIMIT', fileLimit.refusal)
    }
    if (!v.is(fileSchema, file)) throw new DesktopError('DRAFT_LIMIT', '附件无效或超过 128 MiB 限制。')
    const id = newId()
    // The reference is returned only after the whole file is in place, so a value can't refer to a
    // file that is still being written.
    await writeAtomic(join(this.folder, id), handle => this.sealer.encryptInto(handle, stagedTextOf(file)))
    return { __vrdFileRef: id }
  }

  async read(id: string): Promise<DraftFile> {
    const handle = await unlessMissing(open(join(this.folder, id)))
    if (!handle) throw new DesktopError('DRAFT_ATTACHMENT_MISSING', '草稿附件已不可用，请重新添加。')
    try {
      const reader = new StagedTextReader((await handle.stat()).size)
      await this.sealer.decryptFrom(handle, piece => reader.take(piece))
      // `finish` gives nothing for a text in another layout, and then the file is opened whole.
      // `handle.readFile` starts at the handle's current position, so `decryptFrom` must leave
      // that at the start.
      return reader.finish() ?? parseStagedText(await this.sealer.decrypt(await handle.readFile()))
    } finally {
      await handle.close()
    }
  }

  remove(id: string): Promise<void> {
    return rm(join(this.folder, id), { force: true })
  }

  removeAll(): Promise<void> {
    return rm(this.folder, { recursive: true, force: true })
  }

  /**
   * `referred` must hold every id still in use, since any other file goes once it is more than 24
   * hours old: at 23 hours it stays, at 25 it is removed. A missing folder means that nothing was
   * staged.
   */
  async sweep(referred: Set<string>, now: number): Promise<void> {
    for (const id of (await unlessMissing(readdir(this.folder))) ?? []) {
      if (!referred.has(id) && now - (await stat(join(this.folder, id))).mtimeMs > graceMs) await this.remove(id)
    }
  }

  /**
   * Copies the whole folder, as a value that can't be read doesn't tell which files it refers to.
   */
  async keepCopy(): Promise<void> {
    await unlessMissing(cp(this.folder, unreadableCopyPath(this.folder), { recursive: true }))
  }
}
