import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { DesktopError } from '../../../common/errors/index.ts'
import { fetchWithoutRedirects } from '../../../lib/fetch-without-redirects.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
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
    await save(await fetchWithoutRedirects(release.url, { signal: options.signal }), release, partial, options)
    await rename(partial, path)
  } catch (error) {
    await rm(partial, { force: true })
    throw error
  }
  // What can't be removed now goes with the next download.
  await removeEarlier(path).catch(() => {})
}

/** Each version's installer has a name of its own, and a few of them would fill a small disk. */
async function removeEarlier(path: string): Promise<void> {
  const folder = dirname(path)
  for (const name of await readdir(folder)) {
    if (name.startsWith('vrd-') && name !== basename(path)) await rm(join(folder, name), { force: true })
  }
}

async function save({ ok, body }: Response, release: UpdateRelease, path: string, { onProgress }: DownloadOptions) {
  if (!ok || !body) throw new DesktopError('DOWNLOAD_FAILED', '更新文件下载失败。')
  // The buffer lets the next chunks arrive and be hashed while the disk takes the last ones.
  const file = createWriteStream(path, { mode: 0o600, highWaterMark: MiB })
  await pipeline(verified(body, release, onProgress), file)
}

async function* verified(
  body: AsyncIterable<Uint8Array>,
  { size, sha512 }: UpdateRelease,
  onProgress: DownloadOptions['onProgress'],
) {
  const hash = createHash('sha512')
  let receivedBytes = 0
  for await (const chunk of body) {
    receivedBytes += chunk.byteLength
    if (receivedBytes > size) throw new DesktopError('INVALID_SIZE', '更新文件大小与版本信息不一致。')
    hash.update(chunk)
    onProgress(Math.floor((receivedBytes * 100) / size))
    yield chunk
  }
  if (receivedBytes !== size || hash.digest('base64') !== sha512) {
    throw new DesktopError('CHECKSUM_FAILED', '更新文件校验失败，未准备安装。')
  }
}
