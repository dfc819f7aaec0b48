import { createHash } from 'node:crypto'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { download, saveBody } from '../../../lib/download.ts'
import { TooLargeError } from '../../../lib/read-bounded.ts'
import { isInstallerIntact, type UpdateRelease } from '../feed/update-release.ts'

interface DownloadOptions {
  onProgress(percent: number): void
  signal: AbortSignal
}

/** The file gets its name only once it is whole and right, and a failure leaves no part of it behind. */
export async function downloadInstaller(release: UpdateRelease, path: string, options: DownloadOptions): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  if (await isInstallerIntact(path, release)) return
  const partial = `${path}.partial`
  try {
    await download(release.url, { signal: options.signal }, response => save(response, release, partial, options))
    await rename(partial, path)
  } catch (error) {
    await rm(partial, { force: true })
    throw error instanceof TooLargeError ? new DesktopError('INVALID_SIZE', '更新文件大小与版本信息不一致。') : error
  }
}

async function save({ ok, body }: Response, { size, sha512 }: UpdateRelease, path: string, options: DownloadOptions) {
  if (!ok || !body) throw new DesktopError('DOWNLOAD_FAILED', '更新文件下载失败。')
  const hash = createHash('sha512')
  let savedBytes = 0
  await saveBody(body, path, {
    limitBytes: size,
    onChunk(chunk, sizeBytes) {
      hash.update(chunk)
      savedBytes = sizeBytes
      options.onProgress(Math.floor((sizeBytes * 100) / size))
    },
  })
  if (savedBytes !== size || hash.digest('base64') !== sha512) {
    throw new DesktopError('CHECKSUM_FAILED', '更新文件校验失败，未准备安装。')
  }
}
