import { copyFile, mkdir, rename, rm, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { download, saveBody } from '../../../lib/download.ts'
import { readBounded, TooLargeError } from '../../../lib/files/read-bounded.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { isExpectedFile } from '../disk.ts'
import { type Trust, targetName } from '../target.ts'
import { manifestLimit, type ScienceManifest, scienceEnvironmentBaseUrl } from './science-manifest.ts'

interface PayloadOptions {
  /** An archive that the user has chosen, in place of the download. */
  imported?: string
  onProgress(percent: number): void
  signal: AbortSignal
}

export function fetchEnvelope(trust: Trust, signal: AbortSignal): Promise<unknown> {
  const url = `${scienceEnvironmentBaseUrl(trust.downloadHost)}${targetName(trust)}/stable.json`
  return download(url, { signal }, ({ ok, body }) => {
    if (!ok) {
      throw new DesktopError('SCIENCE_UNAVAILABLE', '计算环境下载尚不可用，可导入随本地候选提供的环境包，或稍后重试。')
    }
    if (!body) throw new DesktopError('SCIENCE_SIGNATURE', '计算环境清单为空。')
    return readEnvelope(body)
  })
}

export async function readEnvelope(source: AsyncIterable<Uint8Array>): Promise<unknown> {
  const bytes = await readBounded(source, manifestLimit).catch(error => {
    throw error instanceof TooLargeError ? new DesktopError('SCIENCE_SIGNATURE', '计算环境清单过大。') : error
  })
  return JSON.parse(bytes.toString())
}

/** Afterwards the manifest's archive lies at `path`. */
export async function obtainPayload(manifest: ScienceManifest, path: string, options: PayloadOptions): Promise<void> {
  if (await isExpectedFile(path, manifest)) return
  const partial = `${path}.partial`
  await mkdir(dirname(path), { recursive: true })
  if (options.imported) await importPayload(manifest, options.imported, partial)
  else await resumeDownload(manifest, partial, options)
  // Also an imported archive is hashed as the copy, which nobody else changes.
  if (!(await isExpectedFile(partial, manifest))) {
    await rm(partial, { force: true })
    throw options.imported ? wrongImport() : new DesktopError('SCIENCE_CHECKSUM', '环境包校验失败。')
  }
  await rename(partial, path)
}

/** The copy takes the place of a begun download, which a wrong archive must not cost. */
async function importPayload(manifest: ScienceManifest, source: string, partial: string): Promise<void> {
  if (!(await isExpectedFile(source, manifest))) throw wrongImport()
  await copyFile(source, partial)
}

const wrongImport = () => new DesktopError('SCIENCE_CHECKSUM', '环境包校验失败，请重新获取完整环境包。')

async function resumeDownload(
  { url, bytes }: ScienceManifest,
  partial: string,
  { onProgress, signal }: PayloadOptions,
) {
  const size = (await unlessMissing(stat(partial)))?.size ?? 0
  const reached = size < bytes ? size : 0
  const headers = reached > 0 ? { range: `bytes=${reached}-` } : undefined
  await download(url, { signal, headers }, async response => {
    if (!response.ok || !response.body) throw new DesktopError('SCIENCE_DOWNLOAD', '计算环境下载失败，请重试。')
    const continues = response.status === 206
    if (continues && !(reached > 0 && response.headers.get('content-range')?.startsWith(`bytes ${reached}-`))) {
      throw new DesktopError('SCIENCE_DOWNLOAD', '下载续传范围无效，请重试。')
    }
    await saveBody(response.body, partial, {
      limitBytes: bytes,
      offset: continues ? reached : 0,
      onChunk: (_chunk, count) => onProgress(Math.floor((count / bytes) * 100)),
    }).catch(error => {
      throw error instanceof TooLargeError ? new DesktopError('SCIENCE_CHECKSUM', '环境包大小无效。') : error
    })
  })
}
