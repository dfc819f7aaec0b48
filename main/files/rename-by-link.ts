import type { BigIntStats } from 'node:fs'
import { link, lstat, unlink } from 'node:fs/promises'
import { DesktopError, toDesktopError } from '../../common/errors/index.ts'
import { hasErrorCode } from '../../lib/system-error.ts'

interface Rename {
  source: string
  destination: string
  /** The source as it was when it was checked. */
  status: BigIntStats
  check(): Promise<void>
}

/** A plain rename would overwrite a file that was made a moment before; a hard link fails instead. */
export async function renameByLink({ source, destination, status, check }: Rename): Promise<void> {
  await check()
  await link(source, destination).catch(error => {
    if (hasErrorCode(error, 'EEXIST')) throw new DesktopError('FILE_EXISTS', '同名文件已存在，请使用其他名称。')
    throw toDesktopError(error)
  })
  try {
    for (const path of [source, destination]) {
      const now = await lstat(path, { bigint: true })
      if (!now.isFile() || now.dev !== status.dev || now.ino !== status.ino) throw new Error('The file was exchanged')
    }
    await check()
    await unlink(source)
  } catch (cause) {
    // Without a code of its own, so that callers take the outcome as unknown and not as a refusal.
    throw new Error('重命名结果待确认，请检查原文件和新名称。', { cause })
  }
}
