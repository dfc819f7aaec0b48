/*
 * Lists what a folder save will send, with a stamp for each item and a digest for each file.
 * `visit` walks the tree and adds a folder before its contents, so a parent can be saved ahead of
 * its children. The limits are applied during the walk, and one breach or unfit file fails the
 * whole plan before anything is sent. The order is repeatable, which `FolderSave` needs to match a
 * plan with its journal.
 */
import type { Stats } from 'node:fs'
import { lstat, readdir, realpath } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { DesktopError } from '../../../../common/errors/index.ts'
import { GiB } from '../../../../lib/pure/sizes.ts'
import { digestChunks, readChunks } from '../upload/file-chunks.ts'
import { checkUploadSource, fileChanged, sourceStamp, withSourceFile } from '../upload/upload-source.ts'

export interface FolderSaveItem {
  /** Joined with `/`; empty for the folder itself. */
  path: string
  kind: 'file' | 'folder'
  size: number
  /** Empty for a folder. */
  digest: string
  stamp: string
}

const mostItems = 200
const deepestLevel = 20
const mostBytes = 5 * GiB
const changedMessage = '本地文件已变化，请重新选择文件夹。'

export const checkFolderEntryStamp = (path: string, item: Pick<FolderSaveItem, 'kind' | 'stamp'>) =>
  checkUploadSource(path, item, changedMessage)

/** Depth first and by name, without hidden items and links. */
export async function planFolderSave(root: string, check: () => void): Promise<FolderSaveItem[]> {
  const items: FolderSaveItem[] = []

  async function visit(relative: string, depth: number): Promise<void> {
    check()
    // The root is level 0, so an entry at level 20 is accepted and one at level 21 is refused,
    // whatever its kind.
    if (depth > deepestLevel) throw new DesktopError('CLOUD_FOLDER_LIMIT', '单次保存的文件夹层级不能超过 20 层。')
    const path = join(root, relative)
    const status = await lstat(path)
    if (status.isSymbolicLink()) return
    // The root counts as an item, which leaves room for 199 others. Links have returned above and
    // take up no place.
    if (items.length === mostItems) throw new DesktopError('CLOUD_FOLDER_LIMIT', '单次最多保存 200 个文件或文件夹。')
    const item = { path: relative, stamp: sourceStamp(status) }
    if (!status.isDirectory()) {
      requireRoom(status, items)
      items.push({ ...item, kind: 'file', size: status.size, digest: await digestOf(path, status, check) })
      return
    }
    // Differs if a parent has been swapped for a link, which would lead the walk outside the
    // chosen folder.
    if ((await realpath(path)) !== path) throw fileChanged('文件夹位置已变化，请重新选择。')
    items.push({ ...item, kind: 'folder', size: 0, digest: '' })
    // `readdir` promises no order. Without the sort, an unchanged folder could give another
    // manifest and be refused as changed.
    const names = (await readdir(path)).filter(name => !name.startsWith('.')).sort()
    for (const name of names) await visit(posix.join(relative, name), depth + 1)
  }

  await visit('', 0)
  return items
}

function requireRoom(status: Stats, planned: FolderSaveItem[]): void {
  if (!status.isFile() || status.size === 0 || status.size > mostBytes) {
    throw new DesktopError('CLOUD_FILE_SIZE', '文件须大于 0 字节，单次保存总大小不能超过 5 GB。')
  }
  // The sum starts with the new file: 3 GiB planned and 2 GiB more just fit, and a further byte is
  // refused.
  if (planned.reduce((total, { size }) => total + size, status.size) > mostBytes) {
    throw new DesktopError('CLOUD_FILE_SIZE', '单次保存总大小不能超过 5 GB。')
  }
}

/**
 * The stamp is compared before and after reading, and the byte count with the planned size, so the
 * digest belongs to the very file that was listed. A change in between fails the plan.
 */
async function digestOf(path: string, status: Stats, check: () => void): Promise<string> {
  const item = { kind: 'file', stamp: sourceStamp(status) } as const
  await checkFolderEntryStamp(path, item)
  const range = { start: 0, sizeBytes: status.size }
  const read = await withSourceFile(
    path,
    item.stamp,
    file => digestChunks(readChunks(file, range, check)),
    changedMessage,
  )
  await checkFolderEntryStamp(path, item)
  if (read.sizeBytes !== status.size) throw fileChanged(changedMessage)
  return read.digest
}
