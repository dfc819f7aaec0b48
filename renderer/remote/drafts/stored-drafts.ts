/*
 * Translates between the drafts in memory and the one value that the desktop bridge keeps for an
 * account. Files don't go into that value: writing stages their bytes separately and stores a
 * reference, and reading fetches the bytes back. A map from File to reference links both
 * directions, so a restored file isn't staged again by the next write. A file that fails to load
 * marks just its own entry, while a failed read or write of the value rejects.
 */
import type { AttachmentReference } from '../../../common/drafts/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { valueOrThrow } from '../../base/index.ts'
import {
  type CloudAttachmentEntry,
  type CloudDraft,
  hasInput,
  isUploading,
  maxAttachments,
  uploadPausedText,
} from './draft-rules.ts'

/** By target key, the one that changed last at the end. */
export type CloudDrafts = ReadonlyMap<string, CloudDraft>

interface StoredAttachment extends Omit<CloudAttachmentEntry, 'file'> {
  fileRef?: AttachmentReference
}

interface StoredDraft extends Omit<CloudDraft, 'files'> {
  key: string
  files: StoredAttachment[]
}

const key = 'cloud-composer-v1'
const maxEntries = 256
const lostText = '草稿附件不可用，请移除后重新添加'

/** The composers' contents in the account's sealed drafts store, where each file is put only once. */
export class StoredDrafts {
  /**
   * Goes by the identity of the File, which copies of a draft or an entry keep. Being weak, it
   * doesn't keep the bytes of a removed attachment in memory.
   */
  private readonly staged = new WeakMap<File, AttachmentReference>()

  constructor(private readonly revision: number) {}

  async read(): Promise<CloudDrafts> {
    const stored = valueOrThrow(await window.desktop.businessDraft({ kind: 'read', key, revision: this.revision }))
    const { entries } = fieldsOf(stored)
    const drafts = new Map<string, CloudDraft>()
    // Entries of another shape are skipped, and the others are still restored.
    for (const entry of Array.isArray(entries) ? entries.filter(isStoredDraft) : []) {
      const files = await Promise.all(entry.files.slice(0, maxAttachments).map(file => this.restoreFile(file)))
      drafts.set(entry.key, { text: entry.text, settings: entry.settings, files })
    }
    return drafts
  }

  /**
   * All files are staged before the value is written, so it names no reference that the bridge
   * hasn't given out. If staging rejects, the value stored before stays as it was.
   */
  async write(drafts: CloudDrafts): Promise<void> {
    const entries: StoredDraft[] = []
    for (const [targetKey, { text, settings, files }] of withinLimit(drafts)) {
      const stored = await Promise.all(files.map(file => this.stageFile(file)))
      entries.push({ key: targetKey, text, settings, files: stored })
    }
    const value = { version: 1, entries }
    valueOrThrow(await window.desktop.businessDraft({ kind: 'write', key, revision: this.revision, value }))
  }

  private async restoreFile({ fileRef, ...stored }: StoredAttachment): Promise<CloudAttachmentEntry> {
    // With no file to send again, an unfinished upload can't be retried. An entry that has its
    // uploaded value or an error stays as it is.
    if (!fileRef) return isUploading(stored) ? { ...stored, error: lostText } : stored
    // No upload outlives the window, so one without a result would otherwise seem to run forever.
    // As paused it can be retried with the restored file.
    const entry = isUploading(stored) ? { ...stored, error: uploadPausedText } : stored
    const read = await window.desktop.businessDraft({ kind: 'read-file', key, revision: this.revision, value: fileRef })
    if (!read.ok) return { ...entry, error: lostText }
    const { bytes, name, type } = read.value
    const file = new File([bytes as Uint8Array<ArrayBuffer>], name, { type })
    // Without this, the next write would stage the same bytes again.
    this.staged.set(file, fileRef)
    return { ...entry, file }
  }

  private async stageFile({ file, ...entry }: CloudAttachmentEntry): Promise<StoredAttachment> {
    if (!file) return entry
    if (!this.staged.has(file)) {
      const content = await file.arrayBuffer().catch(() => undefined)
      // It has gone since, or may not be read. That must not keep every other draft from being saved.
      if (!content) return entry
      const value = { name: file.name, type: file.type, bytes: new Uint8Array(content) }
      const staged = await window.desktop.businessDraft({ kind: 'stage-file', key, revision: this.revision, value })
      this.staged.set(file, valueOrThrow(staged))
    }
    return { ...entry, fileRef: this.staged.get(file) }
  }
}

function isStoredDraft(entry: unknown): entry is StoredDraft {
  const fields = fieldsOf(entry)
  return typeof fields.key === 'string' && typeof fields.text === 'string' && Array.isArray(fields.files)
}

/** Every session that was looked at has settings, and nobody could clear those away. So the oldest of them give way. */
function withinLimit(drafts: CloudDrafts): [string, CloudDraft][] {
  // Drafts with input are never dropped to make room; too many of them make the whole write fail.
  const withInput = [...drafts].filter(([, draft]) => hasInput(draft))
  const room = maxEntries - withInput.length
  if (room < 0) throw new Error('云端草稿数量超过本机保存限制，请清理不再使用的草稿。')
  // A draft with neither input nor settings isn't stored at all, which is how a cleared one
  // disappears.
  const onlySettings = [...drafts].filter(([, draft]) => !hasInput(draft) && draft.settings)
  // With 250 drafts that have input, room is 6 and the last 6 with only settings stay. Math.max
  // matters when they are few: 200 of them with room for 256 would give slice(-56) and lose 144.
  return [...onlySettings.slice(Math.max(0, onlySettings.length - room)), ...withInput]
}
