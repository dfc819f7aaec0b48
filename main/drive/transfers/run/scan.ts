/*
 * Walks the chosen files and folders on disk and turns each item into an entry of the task,
 * without following links. Roots are added first; then the store hands out one folder after
 * another, whose content is appended, until none is left to list. Entries are written in small
 * batches, and the session is checked after each wait, so a stopped run writes nothing more. An
 * item that cannot be uploaded still gets an entry, marked failed with its reason, and the scan
 * goes on.
 */
import { lstat, readdir } from 'node:fs/promises'
import { basename, join, sep } from 'node:path'
import * as v from 'valibot'
import { isValidDriveName } from '../../../../common/drive/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { inBatches } from '../../../../lib/pure/in-batches.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { folderItemSchema, folderSaveKey, type RecordedItem } from '../older-journals.ts'
import {
  type CloudTransferEntry,
  type CloudTransferTask,
  type EntryPatch,
  entrySourcePath,
  type TaskRoot,
  withoutFailure,
} from '../tasks/task-records.ts'
import { checkUploadSource, sourceStamp } from '../upload/upload-source.ts'
import { codeOf, failEntry } from './entry-failure.ts'
import type { RunContext } from './run-context.ts'

type Found = Pick<CloudTransferEntry, 'root' | 'relative' | 'parent' | 'name' | 'versionNodeId' | 'expectedVersionId'>

/** Small, since the window waits while a batch is built and committed. */
const batchSize = 50

/** A folder's content gets no entries. */
const skipped: EntryPatch = { ...withoutFailure, phase: 'skipped', scanned: true }

const invalidName = () => new DesktopError('CLOUD_NAME_INVALID', '文件名不符合云盘名称要求。')

/** Makes a task's entries anew: first its roots, then the content of each folder in turn. */
export class Scan {
  /**
   * Counts on over all batches and folders. It can start at 0 because run() first clears the
   * entries of an earlier scan.
   */
  private nextSeq = 0
  /** For each root, what an older save of the same folder has begun, by path. */
  private begun: Map<string, RecordedItem>[] = []

  constructor(private readonly context: RunContext) {}

  async run(): Promise<void> {
    const { task, record, journals, session } = this.context
    const { roots, versionNodeId, expectedVersionId } = record
    task.store.clearScan(task.id)
    const journal = await journals.folders.read()
    session.check()
    this.begun = roots.map(root => begunItems(journal, record, root))
    await this.add(
      roots.map(({ name }, root) => ({ root, name, relative: '', parent: null, versionNodeId, expectedVersionId })),
    )
    // Subfolders are appended with scanned false and so get their turn later. list() has to mark
    // its folder in every case, even an unreadable one, or the loop would not get past it.
    for (let folder = task.store.nextDirectory(task.id); folder; folder = task.store.nextDirectory(task.id)) {
      await this.list(folder)
    }
  }

  private async list(folder: CloudTransferEntry): Promise<void> {
    const { task, record, session } = this.context
    const { root, relative, seq: parent } = folder
    const path = entrySourcePath(record.roots, folder)
    // The folder is compared with its entry before it is read, as it may have been replaced since.
    // On failure the error is recorded on the entry and names stays undefined.
    const names = await checkUploadSource(path, folder)
      .then(() => readdir(path))
      .catch(error => failEntry(this.context, folder, error))
    session.check()
    if (names) await this.add(names.map(name => ({ root, name, relative: join(relative, name), parent })))
    task.saveProgress(folder.seq, names ? { scanned: true } : { scanned: true, unlisted: true })
  }

  private async add(found: Found[]): Promise<void> {
    const { task, session } = this.context
    for (const batch of inBatches(found, batchSize)) {
      // The number is taken before anything is awaited, so numbers follow the order of the list
      // although the items are examined side by side.
      const entries = await Promise.all(batch.map(item => this.entryFor(item, this.nextSeq++)))
      session.check()
      task.store.append(task.id, entries)
      task.publish()
    }
  }

  private async entryFor(item: Found, seq: number): Promise<CloudTransferEntry> {
    // The journal's paths are written with "/", so those of the local system are converted before
    // the lookup.
    const begun = this.begun[item.root]?.get(item.relative.replaceAll(sep, '/'))
    // Keeping the operation id of the older save lets the upload continue what that save had
    // begun; a new id would start over.
    const identity = begun
      ? { operationId: begun.operationId, nodeId: begun.nodeId, attempted: true }
      : { operationId: newId() }
    const { roots, takenOut } = this.context.record
    const path = entrySourcePath(roots, item)
    const examined = await examine(path, item.name).catch(refusalOf)
    const unexamined = { kind: 'special', size: 0, stamp: '', scanned: false, phase: 'queued', sent: 0 } as const
    // Matched by path, since a repeated scan makes new entries and a choice stored on the old ones
    // would be lost.
    const decided = takenOut?.includes(path) ? skipped : undefined
    // Later spreads win. A link, for example, keeps kind "special" and size 0 from the defaults
    // but takes "failed" from its refusal, and an item the user took out ends as skipped whatever
    // was found.
    return { ...item, seq, ...identity, ...unexamined, ...examined, ...decided }
  }
}

async function examine(path: string, name: string): Promise<EntryPatch> {
  // lstat describes the link itself; stat would follow it and the test for links below could not
  // succeed.
  const status = await lstat(path).catch(error => {
    // A name that isn't UTF-8, as from an old archive, is listed with U+FFFD for its bytes and can't be found by that.
    throw codeOf(error) === 'ENOENT' && name.includes('\uFFFD') ? invalidName() : error
  })
  if (status.isSymbolicLink()) throw new DesktopError('CLOUD_SYMLINK', '符号链接或 junction 不会被跟随上传。')
  if (!status.isFile() && !status.isDirectory()) {
    throw new DesktopError('CLOUD_SPECIAL_FILE', '设备、管道等特殊项目不支持上传。')
  }
  if (!isValidDriveName(name)) throw invalidName()
  const stamp = sourceStamp(status)
  return status.isFile() ? { kind: 'file', size: status.size, stamp } : { kind: 'folder', stamp }
}

function refusalOf(error: unknown): EntryPatch {
  const message = error instanceof DesktopError ? error.message : '无法读取此项目，请检查本机权限。'
  return { phase: 'failed', scanned: true, code: codeOf(error) ?? 'CLOUD_SCAN_FAILED', message }
}

/**
 * Anything in the journal that does not have the expected form is passed over, so a damaged one
 * costs the continuation but not the scan.
 */
function begunItems(journal: unknown, { owner, parentId }: CloudTransferTask, { path, name }: TaskRoot) {
  const records = Array.isArray(journal) ? journal.map(fieldsOf) : []
  // A folder that keeps its own name may have been saved without naming it.
  const names = name === basename(path) ? [name, ''] : [name]
  const record = records.find(({ key }) => names.some(named => key === folderSaveKey(owner, path, parentId, named)))
  const items: unknown[] = Array.isArray(record?.entries) ? record.entries : []
  return new Map(items.filter(item => v.is(folderItemSchema, item)).map(item => [item.path, item]))
}
