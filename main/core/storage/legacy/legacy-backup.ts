import { dirname, join, relative, sep } from 'node:path'
import { DesktopError } from '../../../../common/errors/index.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import { createPrivateFile, ensurePrivateDirectory, readPrivateFile } from '../private-files.ts'

/** Keeps the bytes of a legacy file under its own relative path. No backup is ever replaced or removed. */
export async function backUpLegacyFile(root: string, path: string, bytes: Buffer): Promise<void> {
  const backup = join('secure-storage-legacy-backup', relative(root, path))
  // From the top, one by one, so that a link is noticed before anything is made behind it.
  let folder = root
  for (const name of dirname(backup).split(sep)) {
    folder = join(folder, name)
    await ensurePrivateDirectory(folder)
  }
  for (const candidate of [backup, `${backup}.revision-${sha256Hex(bytes)}`]) {
    if (await keepAt(join(root, candidate), bytes)) return
  }
  throw new DesktopError(
    'LOCAL_STORAGE_BACKUP_CONFLICT',
    '迁移备份校验失败。原数据和已有备份均已保留，请核对备份文件后重试。',
  )
}

/** Returns false when other bytes lie there. */
async function keepAt(path: string, bytes: Buffer): Promise<boolean> {
  return (await createPrivateFile(path, bytes)) || bytes.equals(await readPrivateFile(path))
}
