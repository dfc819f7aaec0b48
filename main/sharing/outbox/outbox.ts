import type { AttachmentReference, DraftFile } from '../../../common/drafts/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import type { ShareCall } from '../share-call.ts'
import { type ShareDrafts, StoredList } from '../stored-list.ts'
import { withoutStagedFiles } from './payloads.ts'
import type { ShareOutboxRecord } from './share-record.ts'

const key = 'share-outbox'

/** The frozen shares, the oldest first, and their staged files. Only the send queue writes here. */
export class Outbox extends StoredList<ShareOutboxRecord> {
  constructor(private readonly files: ShareDrafts) {
    super(files, key, parseRecords)
  }

  /** The caller's own copy: nobody sees a change to it before `save`. */
  async find(call: ShareCall, id: unknown): Promise<ShareOutboxRecord | undefined> {
    const record = (await this.read(call)).find(stored => stored.id === id)
    return record && copyOf(record)
  }

  async save(call: ShareCall, record: ShareOutboxRecord): Promise<void> {
    const records = (await this.read(call)).map(stored => (stored.id === record.id ? copyOf(record) : stored))
    await this.write(call, records)
  }

  stage(file: DraftFile): Promise<AttachmentReference> {
    return this.files.action({ kind: 'stage-file', key, value: file }, true)
  }

  readStaged(call: ShareCall, { __vrdFileRef }: AttachmentReference): Promise<DraftFile> {
    return call.guard(() => this.files.action({ kind: 'read-file', key, value: { __vrdFileRef } }, true))
  }

  /** For a settled share: it is listed for a month, never sent again, and its files may take a gigabyte. */
  async releaseFiles(call: ShareCall, record: ShareOutboxRecord): Promise<void> {
    const { payload, staged } = withoutStagedFiles(record.payload)
    if (staged.length === 0) return
    await this.save(call, { ...record, payload })
    await this.discard(staged)
  }

  async discard(references: AttachmentReference[]): Promise<void> {
    for (const value of references) {
      // What stays is swept by the drafts store after a day.
      await this.files.action({ kind: 'discard-file', key, value }, true).catch(() => {})
    }
  }
}

const copyOf = (record: ShareOutboxRecord): ShareOutboxRecord => ({
  ...record,
  targets: structuredClone(record.targets),
})

function parseRecords(stored: unknown): ShareOutboxRecord[] {
  if (Array.isArray(stored) && stored.every(record => fieldsOf(record).version === 1)) return stored
  throw new DesktopError('SHARE_STORE_INVALID', '分享记录暂不可用，请保留本地数据后联系维护人员。')
}
