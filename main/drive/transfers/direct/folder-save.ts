/*
 * Saves a planned folder to the drive and keeps a journal, so that a later attempt can resume.
 * `run` plans the tree, finds or creates the journal record, then saves the items one after
 * another, parents first. The `saved` map hands each folder's node id on to its children, and the
 * record's entries, changed in place, carry operation and node ids to the next attempt. One item's
 * failure is collected and the rest go on, but a change of account or a failed journal write stops
 * the pass.
 */
import { realpath } from 'node:fs/promises'
import { basename, join, posix } from 'node:path'
import * as v from 'valibot'
import { type FolderSaveResult, isDriveId } from '../../../../common/drive/index.ts'
import { DesktopError, hasCode, toDesktopError } from '../../../../common/errors/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import type { Answer } from '../drive-session.ts'
import { type FolderSaveRecord, folderRecordSchema, folderSaveKey, type RecordedItem } from '../older-journals.ts'
import { isActive, resumeInvalid } from '../upload/upload-protocol.ts'
import { type DirectUpload, type DirectUploadDependencies, unexpired } from './direct-upload.ts'
import { checkFolderEntryStamp, type FolderSaveItem, planFolderSave } from './folder-plan.ts'
import { linkRefused, uploadFile } from './upload-file.ts'

type Place = Required<Pick<DirectUpload, 'path' | 'parentId' | 'name'>>

const mostUnfinished = 20
const mostFinished = 20
/**
 * The bounds hold because `recordFor` refuses a 21st unfinished record and `finish` keeps 20
 * finished ones, so the journal never grows past the 40 that reading accepts.
 */
const journalSchema = v.pipe(v.array(folderRecordSchema), v.maxLength(mostUnfinished + mostFinished))

const isUnfinished = ({ completedAt }: FolderSaveRecord) => completedAt === undefined

/** Saves a small folder item by item. Saving it again to the same place continues under the same operations. */
export class FolderSave {
  private records: FolderSaveRecord[] = []
  /** The nodes that this pass has saved or found, by path. */
  private readonly saved = new Map<string, string>()

  constructor(
    private readonly folder: Pick<DirectUpload, 'path' | 'parentId' | 'name'>,
    private readonly dependencies: DirectUploadDependencies,
  ) {}

  async run(): Promise<FolderSaveResult> {
    const { path } = this.folder
    const { session } = this.dependencies
    if ((await realpath(path)) !== path) throw linkRefused()
    const plan = await planFolderSave(path, session.check)
    const record = await this.recordFor(plan)
    const failures: FolderSaveResult['failures'] = []
    for (const [index, item] of plan.entries()) {
      // Entries and plan share one order, so the index pairs each item with its own record entry;
      // `requireSamePlan` ensures this for a resumed record.
      await this.saveItem(item, record.entries[index] as RecordedItem).catch(error => {
        session.check()
        // Without a working journal the ids of further operations would be lost, so the pass ends
        // instead of listing this as one item's failure.
        if (hasCode(error, 'CLOUD_RESUME_WRITE_FAILED')) throw error
        const { code, message } = toDesktopError(error)
        failures.push({ path: item.path || basename(path), code, message })
      })
    }
    if (failures.length === 0) await this.finish(record)
    return { kind: 'folder-save', total: plan.length, completed: plan.length - failures.length, failures }
  }

  private async recordFor(plan: FolderSaveItem[]): Promise<FolderSaveRecord> {
    const { session, journals, clock } = this.dependencies
    const stored = await journals.folders.read().finally(session.check)
    // Throws rather than starting afresh, since the next write would overwrite the unreadable
    // records.
    if (!v.is(journalSchema, stored)) throw resumeInvalid('文件夹保存记录无法读取，请保留本地数据。')
    this.records = unexpired(stored, clock)
    const key = folderSaveKey(session.accountKey, this.folder.path, this.folder.parentId, this.folder.name)
    // Stamps are left out, so a file that was merely touched still matches. A changed byte, name
    // or size doesn't.
    const manifest = sha256Hex(JSON.stringify(plan.map(({ path, kind, size, digest }) => [path, kind, size, digest])))
    const begun = this.records.find(record => record.key === key)
    // Returned before the limit is tested, so a begun folder can be resumed even with 20
    // unfinished records.
    if (begun) return requireSamePlan(begun, manifest, plan)
    if (this.records.filter(isUnfinished).length >= mostUnfinished) {
      throw new DesktopError('CLOUD_FOLDER_TASK_LIMIT', '已有 20 个未完成的文件夹任务，请先重试完成后再保存。')
    }
    const entries = plan.map(({ path }) => ({ path, operationId: newId() }))
    const record = { key, createdAt: clock.now(), manifest, entries }
    this.records.push(record)
    // Written before any request, so the operation ids survive a crash in the middle of the first
    // item.
    await this.writeJournal()
    return record
  }

  private async saveItem(item: FolderSaveItem, recorded: RecordedItem): Promise<void> {
    const place = this.placeOf(item)
    await checkFolderEntryStamp(place.path, item)
    const node = await this.createOrFind(item, recorded, place)
    // A node found from an earlier pass may have been moved, renamed or removed since, and its
    // children must not be saved beneath it then.
    const isInPlace = node.kind === item.kind && node.parent_id === place.parentId && node.name === place.name
    if (!isDriveId(node.id) || !isActive(node) || !isInPlace) {
      throw new DesktopError('CLOUD_OPERATION_STALE', '云盘项目的位置、名称或状态已变化，请核对后重试。')
    }
    recorded.nodeId = node.id
    this.saved.set(item.path, node.id)
    await this.writeJournal()
  }

  private placeOf({ path }: FolderSaveItem): Place {
    const { folder } = this
    if (path === '') return { ...folder, name: folder.name ?? basename(folder.path) }
    const { dir, base } = posix.parse(path)
    // For `docs/a.txt` this looks up `docs`. If that folder failed in this pass, its contents fail
    // here too, without a request.
    const parentId = this.saved.get(dir)
    if (!parentId) throw new DesktopError('CLOUD_PARENT_UNAVAILABLE', '父文件夹未保存成功，请先重试父文件夹。')
    return { path: join(folder.path, path), parentId, name: base }
  }

  private async createOrFind(item: FolderSaveItem, recorded: RecordedItem, place: Place): Promise<Answer> {
    const { session } = this.dependencies
    if (item.kind === 'folder') {
      const folder = { operation_id: recorded.operationId, parent_id: place.parentId, name: place.name }
      // Sent on every pass, even with a known node id; the unchanged operation id marks it as the
      // same request.
      return session.post('/v1/drive/folders', folder)
    }
    // A file with a known node isn't uploaded again, only fetched so that `saveItem` can check its
    // place.
    if (recorded.nodeId) return session.get(`/v1/drive/nodes/${recorded.nodeId}`)
    const upload = () =>
      uploadFile({ ...place, operationId: recorded.operationId, expectedMd5: item.digest }, this.dependencies)
    return upload().catch(async error => {
      if (!hasCode(error, 'CLOUD_UPLOAD_NOT_PENDING')) throw error
      // The old operation can no longer be continued, so the file gets a new one, journaled before
      // use. This happens once per pass; a second refusal counts as the item's failure.
      recorded.operationId = newId()
      await this.writeJournal()
      return upload()
    })
  }

  private finish(record: FolderSaveRecord): Promise<void> {
    // Saving a finished folder again keeps its first completion time, and so its place in the
    // order below.
    record.completedAt ??= this.dependencies.clock.now()
    const finished = this.records.filter(other => !isUnfinished(other))
    finished.sort((one, other) => (one.completedAt ?? 0) - (other.completedAt ?? 0))
    // Unfinished records are all kept. Of 21 finished ones, the one completed first is dropped.
    this.records = [...this.records.filter(isUnfinished), ...finished.slice(-mostFinished)]
    return this.writeJournal()
  }

  private async writeJournal(): Promise<void> {
    const { session, journals } = this.dependencies
    // Checked before writing as well, so nothing is recorded once the session has ended.
    session.check()
    await journals.folders.write(this.records).catch(cause => {
      throw new DesktopError('CLOUD_RESUME_WRITE_FAILED', '无法保存上传进度，请检查本机存储后重试。', undefined, {
        cause,
      })
    })
    session.check()
  }
}

/**
 * Operations belong to fixed content, so a changed folder is refused instead of being mixed with
 * items already saved.
 */
function requireSamePlan(record: FolderSaveRecord, manifest: string, plan: FolderSaveItem[]): FolderSaveRecord {
  const { entries } = record
  const hasSameItems = entries.length === plan.length && entries.every(({ path }, index) => path === plan[index]?.path)
  if (record.manifest === manifest && hasSameItems) return record
  const message = '该文件夹已有保存记录，但本地内容已变化。请恢复原内容后重试，或选择其他云盘位置保存。'
  throw new DesktopError('CLOUD_FOLDER_CHANGED', message)
}
