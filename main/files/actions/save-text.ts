import type { Stats } from 'node:fs'
import { lstat, open, rm } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { type ProjectPreviewFile, sequenceFormatOf } from '../../../common/files/index.ts'
import { renamePatiently } from '../../../lib/files/rename-patiently.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { buildStrictPreviewFile, strictTextLimitBytes } from '../build-preview-file.ts'
import { type GuardedPath, notRegularFileError, withFolder } from '../guarded-path.ts'
import { readFileBounded } from '../read-file-bounded.ts'
import { diskStampOf } from './disk-stamp.ts'

interface SaveRequest {
  path: string
  text: string
  version: string
}

const byteOrderMark = '\ufeff'

/** Replaces the file at once or not at all, and only while it is the version that the edit began from. */
export async function saveText(
  guarded: GuardedPath,
  { path, text, version }: SaveRequest,
): Promise<ProjectPreviewFile> {
  const name = basename(guarded.path)
  if (sequenceFormatOf(name)) throw new DesktopError('FORMAT', '序列文件仅支持只读预览。')
  if (typeof text !== 'string' || Buffer.byteLength(text) > strictTextLimitBytes) {
    throw new DesktopError('FILE_LIMIT', '文本编辑最多支持 1 MiB。')
  }
  return withFolder({ path: dirname(guarded.path) }, async folder => {
    const file = folder.child(name)
    const temporary = folder.child(`.vrd-save-${newId()}`)
    const bytes = encodeLike(await readEditable(file, version), text)
    // It refuses some texts, and must do so while the file is still as it was.
    const preview = buildStrictPreviewFile(name, bytes, path)
    try {
      const status = await writeBeside(file, temporary, bytes)
      if (sha256Hex(await readFileBounded(file, strictTextLimitBytes)) !== version) {
        throw new DesktopError('FILE_CONFLICT', '保存时磁盘文件发生变化，请重新比较。')
      }
      await renamePatiently(temporary, file)
      return {
        ...preview,
        size: status.size,
        version: sha256Hex(bytes),
        diskStamp: diskStampOf(status),
        editable: true,
      }
    } finally {
      await rm(temporary, { force: true })
    }
  })
}

async function readEditable(file: string, version: string): Promise<Buffer> {
  const bytes = await readFileBounded(file, strictTextLimitBytes)
  const { kind } = buildStrictPreviewFile(basename(file), bytes)
  if (kind !== 'text' && kind !== 'csv') throw new DesktopError('FORMAT', '此格式仅支持查看。')
  if (sha256Hex(bytes) !== version) {
    throw new DesktopError('FILE_CONFLICT', '磁盘文件已变化。请比较、重新载入或另存为，确认后才覆盖。')
  }
  return bytes
}

function encodeLike(current: Buffer, text: string): Buffer {
  const lacksMark = current.toString('utf8', 0, 3) === byteOrderMark && !text.startsWith(byteOrderMark)
  return Buffer.from(lacksMark ? byteOrderMark + text : text)
}

/** The status survives the rename. Taken afterwards, it could be that of another program's change. */
async function writeBeside(file: string, temporary: string, bytes: Buffer): Promise<Stats> {
  const current = await lstat(file)
  if (!current.isFile()) throw notRegularFileError()
  const mode = current.mode & 0o777
  const handle = await open(temporary, 'wx', mode)
  try {
    await handle.writeFile(bytes)
    // The umask may have taken bits away. A disk that has no such bits may refuse, and then loses none.
    await handle.chmod(mode).catch(() => {})
    await handle.sync()
    return await handle.stat()
  } finally {
    await handle.close()
  }
}
