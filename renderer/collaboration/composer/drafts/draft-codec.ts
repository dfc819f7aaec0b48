/*
 * Translates a draft record on its way to and from the drafts store. `encode` replaces each file
 * by a reference to its staged copy, and `decode` reads the files back and gives their records new
 * preview URLs. Both share the map of stagings, so a file that was just read, or is staged
 * already, isn't sent again with the next write.
 */
import type { AttachmentReference } from '../../../../common/drafts/index.ts'
import { isRecord } from '../../../../lib/pure/records.ts'
import { valueOrThrow } from '../../../base/index.ts'
import { previewUrlOf, releasePreviews } from '../attachments/draft-attachment.ts'

/** Between values that hold files and values that the drafts store can hold. A file crosses the bridge once. */
export class ComposerDraftCodec {
  private readonly stagings = new Map<File, Promise<AttachmentReference>>()

  constructor(
    private readonly key: string,
    private readonly revision: number,
  ) {}

  /**
   * Items of an array are encoded side by side, the fields of a record one after another. One
   * failed staging rejects the whole value.
   */
  async encode(value: unknown): Promise<unknown> {
    if (value instanceof File) return this.stagedOnce(value)
    if (Array.isArray(value)) return Promise.all(value.map(item => this.encode(item)))
    if (!isRecord(value)) return value
    const fields: [string, unknown][] = []
    for (const [name, field] of Object.entries(value)) {
      // A preview URL is valid only in the page that made it, so `decode` makes a new one.
      // Functions can't be stored.
      if (name !== 'previewUrl' && typeof field !== 'function') fields.push([name, await this.encode(field)])
    }
    return Object.fromEntries(fields)
  }

  /** The store deletes old files that a write doesn't refer to, so one that returns by undo must be staged again. */
  forgetAllBut(files: File[]): void {
    for (const file of this.stagings.keys()) {
      if (!files.includes(file)) this.stagings.delete(file)
    }
  }

  /** `sourceKey` is the key that the value was read from: its files lie with that one. */
  async decode(stored: unknown, sourceKey = this.key): Promise<unknown> {
    const previewed: object[] = []
    const walk = async (value: unknown): Promise<unknown> => {
      if (Array.isArray(value)) {
        const items: unknown[] = []
        for (const item of value) items.push(await walk(item))
        return items
      }
      if (!isRecord(value)) return value
      if (typeof value.__vrdFileRef === 'string') return this.readFile({ __vrdFileRef: value.__vrdFileRef }, sourceKey)
      if (value.__vrdFile) return inlineFile(value)
      const fields: [string, unknown][] = []
      for (const [name, field] of Object.entries(value)) fields.push([name, await walk(field)])
      const record = Object.fromEntries(fields)
      // Checked after the fields were walked, when a reference has already become a real file.
      if (record.file instanceof File) {
        record.previewUrl = previewUrlOf(record.file, record.kind)
        previewed.push(record)
      }
      return record
    }
    try {
      return await walk(stored)
    } catch (error) {
      // The caller gets no record to release the previews from, so those made before the failure
      // are released here.
      releasePreviews(previewed)
      throw error
    }
  }

  /**
   * Files are told apart by identity, not by content. The promise is stored before it settles, so
   * writes that overlap share one staging.
   */
  private stagedOnce(file: File): Promise<AttachmentReference> {
    let staging = this.stagings.get(file)
    if (!staging) {
      staging = this.stage(file)
      this.stagings.set(file, staging)
      // A failed staging is forgotten, so the next write tries again. Whoever awaits this one
      // still gets the error.
      staging.catch(() => this.stagings.delete(file))
    }
    return staging
  }

  private async stage(file: File): Promise<AttachmentReference> {
    const { key, revision } = this
    const value = { name: file.name, type: file.type, bytes: new Uint8Array(await file.arrayBuffer()) }
    return valueOrThrow(await window.desktop.businessDraft({ kind: 'stage-file', key, revision, value }))
  }

  private async readFile(value: AttachmentReference, key: string): Promise<File> {
    const answer = await window.desktop.businessDraft({ kind: 'read-file', key, revision: this.revision, value })
    const { name, type, bytes } = valueOrThrow(answer)
    const file = new File([bytes as Uint8Array<ArrayBuffer>], name, { type })
    // A file read under another key isn't noted, because its copy lies with that key. The next
    // write stages it under this one.
    if (key === this.key) this.stagings.set(file, Promise.resolve(value))
    return file
  }
}

/** Earlier versions wrote a file into the record itself. */
function inlineFile({ data, name, type }: Record<string, unknown>): File {
  const bytes = Uint8Array.from(atob(String(data)), character => character.charCodeAt(0))
  return new File([bytes], String(name), { type: String(type ?? '') })
}
