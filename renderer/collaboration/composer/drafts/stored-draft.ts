import { valueOrThrow } from '../../../base/index.ts'
import type { ReplyDraft } from '../../history/quotes.ts'
import type { DraftAttachment } from '../attachments/draft-attachment.ts'
import type { ComposerNode } from '../document/composer-document.ts'
import { type ComposerBatch, partsOfBatch } from '../sending/composer-batch.ts'
import { ComposerDraftCodec } from './draft-codec.ts'

export interface ComposerDraftRecord {
  reply: ReplyDraft | null
  document: ComposerNode
  /** Ordinary files, too. */
  images: DraftAttachment[]
  batch: Omit<ComposerBatch, 'send'> | null
}

/** The last write of each closed composer, while it is under way. */
const composerPendingFlushes = new Map<string, Promise<void>>()

/** The place of one conversation's draft in the drafts store of one account. */
export class StoredDraft {
  private readonly codec: ComposerDraftCodec
  private readonly name: string

  constructor(
    private readonly key: string,
    private readonly revision: number,
  ) {
    this.codec = new ComposerDraftCodec(key, revision)
    this.name = `${revision}:${key}`
  }

  /** Never returns a record older than what an earlier composer of this draft last showed. */
  async read(legacyKey?: string): Promise<Partial<ComposerDraftRecord>> {
    await composerPendingFlushes.get(this.name)
    for (const key of legacyKey ? [this.key, legacyKey] : [this.key]) {
      const stored = valueOrThrow(await window.desktop.businessDraft({ kind: 'read', key, revision: this.revision }))
      if (stored) return (await this.codec.decode(stored, key)) as Partial<ComposerDraftRecord>
    }
    return {}
  }

  async stage(file: File): Promise<void> {
    await this.codec.encode(file)
  }

  /** `arriving` are files that are staged for a later record. */
  async write(record: ComposerDraftRecord, arriving: File[]): Promise<void> {
    const { key, revision, codec } = this
    const held = [...record.images, ...partsOfBatch(record.batch)].flatMap(part => ('file' in part ? [part.file] : []))
    codec.forgetAllBut([...held, ...arriving])
    const value = await codec.encode({ schema_version: 'virelo.collaboration-composer-draft/v3', ...record })
    valueOrThrow(await window.desktop.businessDraft({ kind: 'write', key, revision, value }))
  }

  /** Makes the next composer of this draft wait for `lastWrite`. */
  handOver(lastWrite: Promise<void>): void {
    const forget = () => {
      if (composerPendingFlushes.get(this.name) === lastWrite) composerPendingFlushes.delete(this.name)
    }
    composerPendingFlushes.set(this.name, lastWrite)
    lastWrite.then(forget, forget)
  }
}
