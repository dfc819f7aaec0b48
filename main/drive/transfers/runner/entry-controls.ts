import { lstat } from 'node:fs/promises'
import { extname } from 'node:path'
import {
  allowsWriting,
  type CloudTransferControl,
  type DriveNode,
  failurePhases,
} from '../../../../common/drive/index.ts'
import { DesktopError, invalidInput } from '../../../../common/errors/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { unreachable } from '../../../../lib/pure/records.ts'
import { cutText } from '../../../../lib/pure/text/cut-text.ts'
import type { DriveSession } from '../drive-session.ts'
import {
  type CloudTransferEntry,
  canMerge,
  canVersion,
  type EntryPatch,
  entrySourcePath,
  withoutFailure,
  withoutUpload,
} from '../tasks/task-records.ts'
import type { TransferTask } from '../tasks/transfer-task.ts'
import { releaseEntry } from '../upload/releases.ts'
import { sourceStamp } from '../upload/upload-source.ts'
import { withRealParent } from './task-roots.ts'

export type EntryAction = Exclude<CloudTransferControl, 'pause' | 'resume' | 'cancel'>

const longestName = 255
const longestKeptStem = 210
const skipped: EntryPatch = { phase: 'skipped', sent: 0, message: undefined }

/** What the user decides about the entries of a task that stands still. The next run carries it out. */
export class EntryControls {
  constructor(
    private readonly task: TransferTask,
    private readonly openSession: () => Promise<DriveSession>,
  ) {}

  /** Without a `seq`, a retry goes to every failure, and any other action with `all` to every conflict. */
  async apply(action: EntryAction, { seq, all }: { seq?: number; all: boolean }): Promise<void> {
    const { task } = this
    if (seq !== undefined) {
      const entry = task.store.findEntry(task.id, seq)
      if (!entry) throw invalidInput('未找到传输项目。')
      return this.applyTo(entry, action)
    }
    if (action !== 'retry' && !all) throw invalidInput('请选择待处理项目。')
    for await (const listed of task.entries({ phases: action === 'retry' ? failurePhases : ['conflict'] })) {
      // Read again, since it may have been skipped with its folder.
      await this.applyTo(task.entry(listed.seq), action)
    }
  }

  async reselect(entry: CloudTransferEntry, chosenPath: string): Promise<void> {
    const path = await withRealParent(chosenPath)
    const status = await lstat(path)
    if (!status.isFile()) throw new DesktopError('CLOUD_SYMLINK', '请选择普通文件。')
    await this.release(entry)
    const { roots } = this.task.read()
    this.task.patch({ roots: [...roots, { path, name: entry.name }] })
    const source = { root: roots.length, relative: '', size: status.size, stamp: sourceStamp(status) }
    this.startOver(entry, { ...source, digest: undefined, partSize: undefined, protocol: undefined, sent: 0 })
  }

  private async applyTo(entry: CloudTransferEntry, action: EntryAction): Promise<void> {
    if (entry.phase === 'completed' || (entry.phase === 'skipped' && action !== 'reselect')) return
    switch (action) {
      case 'retry':
        return this.retry(entry)
      case 'skip':
        return this.skipTree(entry)
      case 'keep-both':
        return this.keepBoth(entry)
      case 'merge':
        return this.merge(entry)
      case 'version':
        return this.makeVersion(entry)
      case 'reselect':
        throw invalidInput('请重新选择源文件。')
      default:
        return unreachable(action)
    }
  }

  private retry({ seq, phase, kind, unlisted }: CloudTransferEntry): void {
    // No run looks again at what the scan couldn't take in, so the task would end as complete without it.
    if (kind === 'special' || unlisted || phase === 'source-changed' || phase === 'conflict') return
    // The task is queued next, and that waits for the disk once for all of them.
    this.task.saveProgress(seq, { ...withoutFailure, phase: 'queued' })
  }

  /** The folder comes last: its write brings the others to the disk, and until then it can be skipped again. */
  private async skipTree(top: CloudTransferEntry): Promise<void> {
    const { scanned, roots, takenOut = [] } = this.task.read()
    if (!scanned) this.task.patch({ takenOut: [...takenOut, entrySourcePath(roots, top)] })
    if (top.kind === 'folder') await this.skipBeneath(top)
    if (await this.giveUp(top)) this.task.save(top.seq, skipped)
  }

  /** Entries follow their folders, so one pass forward reaches all. */
  private async skipBeneath(top: CloudTransferEntry): Promise<void> {
    const folders = new Set<number | null>([top.seq])
    for await (const entry of this.task.entries({ afterSeq: top.seq })) {
      if (!folders.has(entry.parent) || entry.phase === 'completed') continue
      if (await this.giveUp(entry)) this.task.saveProgress(entry.seq, skipped)
      if (entry.kind === 'folder') folders.add(entry.seq)
    }
  }

  /** Returns false for an upload that turns out to be finished. */
  private async giveUp(entry: CloudTransferEntry): Promise<boolean> {
    return (await this.release(entry)).phase !== 'completed'
  }

  private async keepBoth(entry: CloudTransferEntry): Promise<void> {
    if (entry.phase !== 'conflict' || (await this.release(entry)).phase === 'completed') return
    this.startOver(entry, { name: nameOfCopy(entry.name, newId().slice(0, 8)), expectedVersionId: undefined })
  }

  private async merge(entry: CloudTransferEntry): Promise<void> {
    const { existingId: nodeId } = entry
    if (!canMerge(entry) || !nodeId) throw invalidInput('只能显式合并同名文件夹。')
    const node: Partial<DriveNode> = await (await this.openSession()).get(`/v1/drive/nodes/${nodeId}`)
    if (node.kind !== 'folder' || !allowsWriting(node.effective_permission)) {
      throw new DesktopError('CLOUD_PERMISSION_DENIED', '目标文件夹不可写。')
    }
    this.task.save(entry.seq, { ...withoutFailure, phase: 'completed', nodeId })
  }

  /** The entry keeps the `expectedVersionId` that the conflict reported. */
  private makeVersion(entry: CloudTransferEntry): void {
    if (!canVersion(entry) || !entry.existingId) throw invalidInput('此项目不能创建新版本。')
    this.startOver(entry, { versionNodeId: entry.existingId })
  }

  private startOver({ seq }: CloudTransferEntry, patch: EntryPatch): void {
    this.task.save(seq, { ...patch, ...withoutUpload, ...withoutFailure, operationId: newId(), phase: 'queued' })
  }

  private release(entry: CloudTransferEntry): Promise<CloudTransferEntry> {
    return releaseEntry(this.task, entry, this.openSession)
  }
}

/** The mark goes before the extension, unless that is so long that the name would no longer fit. */
export function nameOfCopy(name: string, mark: string): string {
  const suffix = ` (${mark})`
  const extension = extname(name).length + suffix.length < longestName ? extname(name) : ''
  const room = Math.min(longestKeptStem, longestName - suffix.length - extension.length)
  const stem = cutText(name, Math.min(room, name.length - extension.length))
  return stem + suffix + extension
}
