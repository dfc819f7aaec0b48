import { newId } from '../../../lib/pure/clock.ts'
import { CloudComputerClient, type CloudSessionTarget, cloudErrorText, cloudTargetKey } from '../client/index.ts'
import type { CloudDraftsStore } from './cloud-drafts-store.ts'
import { type CloudAttachmentEntry, fitsIntoMessage, uploadPausedText } from './draft-rules.ts'

/** Sends each attachment to the computer as soon as it is added, so that a message only has to name it. */
export class AttachmentUploads {
  /** By entry key. Also those that wait for their turn. */
  private readonly uploads = new Map<string, AbortController>()

  constructor(
    private readonly revision: number,
    private readonly drafts: CloudDraftsStore,
  ) {}

  /** Returns false, and adds none, when they are more than a message may carry. */
  add(target: CloudSessionTarget, files: File[], staging: CloudAttachmentEntry['staging']): boolean {
    const key = cloudTargetKey(target)
    if (!fitsIntoMessage(this.drafts.of(key).files, files)) return false
    const entries = files.map(file => ({ key: newId(), name: file.name, size: file.size, file, staging }))
    this.drafts.change(key, draft => ({ ...draft, files: [...draft.files, ...entries] }))
    void this.uploadInTurn(target, entries)
    return true
  }

  retry(target: CloudSessionTarget, entry: CloudAttachmentEntry): void {
    if (!entry.file || this.uploads.has(entry.key)) return
    this.drafts.changeAttachment(entry.key, { value: undefined, error: undefined })
    void this.uploadInTurn(target, [entry])
  }

  remove(target: CloudSessionTarget, entryKey: string): void {
    this.callOff(entryKey)
    const isKept = ({ key }: CloudAttachmentEntry) => key !== entryKey
    this.drafts.change(cloudTargetKey(target), draft => ({ ...draft, files: draft.files.filter(isKept) }))
  }

  pauseAll(): void {
    for (const entryKey of this.uploads.keys()) {
      this.callOff(entryKey)
      this.drafts.changeAttachment(entryKey, { error: uploadPausedText })
    }
  }

  private callOff(entryKey: string): void {
    this.uploads.get(entryKey)?.abort()
    this.uploads.delete(entryKey)
  }

  private async uploadInTurn(target: CloudSessionTarget, entries: CloudAttachmentEntry[]): Promise<void> {
    for (const { key } of entries) this.uploads.set(key, new AbortController())
    for (const entry of entries) await this.upload(target, entry)
  }

  private async upload(target: CloudSessionTarget, { key, file, staging }: CloudAttachmentEntry): Promise<void> {
    const { computerId, projectId, sessionId = '' } = target
    const signal = this.uploads.get(key)?.signal
    if (!file || !signal) return
    const client = new CloudComputerClient(this.revision, signal)
    const upload =
      staging === 'task'
        ? client.taskInput(computerId, projectId, file, key)
        : client.upload(computerId, projectId, sessionId, file, key)
    const outcome = await upload.then(
      value => ({ value }),
      // The file itself fails with the browser's own error, which comes before any request.
      failure => ({ error: failure instanceof DOMException ? '附件读取失败，请重新添加。' : cloudErrorText(failure) }),
    )
    if (signal.aborted) return
    this.uploads.delete(key)
    this.drafts.changeAttachment(key, outcome)
  }
}
