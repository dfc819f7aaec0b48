import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { isRecord, parseJson } from '../../../lib/pure/records.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { StorageUrl } from '../storage/storage-url.ts'

export interface DriveFileRequest {
  nodeId: string
  versionId?: string
  aclRevision?: string
  /** The MD5 in base64. */
  contentDigest?: string
  sizeBytes?: number
  name: string
  downloadUrl: StorageUrl
  maxBytes?: number
}

export interface CachedDriveFile extends Pick<DriveFileRequest, 'name' | 'versionId' | 'aclRevision'> {
  cacheKey: string
  path: string
  hit: boolean
  sizeBytes: number
  md5: string
}

export interface CacheEntryMeta extends Omit<CachedDriveFile, 'path' | 'hit'> {
  nodeId: string
  contentDigest: string
  createdAt: string
}

/** Where the files of one request lie. */
export interface CacheEntry {
  cacheKey: string
  folder: string
  path: string
}

export const leaseLifetimeMs = 7 * 24 * 3_600_000

/** The code is the one that the agent is told for any failure without its own. With it the window gets the text, too. */
export const cacheError = (message: string) => new DesktopError('CLOUD_DRIVE_FAILED', message)

export function accountFolder(root: string, accountKey: string): string {
  return join(root, sha256Hex(accountKey).slice(0, 32))
}

export const isAccountFolder = (name: string) => /^[0-9a-f]{32}$/.test(name)

export function entryFor(folder: string, request: DriveFileRequest): CacheEntry {
  const { nodeId, versionId = '', aclRevision = '', contentDigest: digest = '', name } = request
  const cacheKey = sha256Hex(JSON.stringify({ account: basename(folder), nodeId, versionId, aclRevision, digest }))
  const safeName =
    basename(name)
      .replaceAll(/[^\w.-]/g, '_')
      .slice(0, 120) || 'cloud-file'
  return { cacheKey, folder, path: join(folder, `${cacheKey}-${safeName}`) }
}

export const metaPath = (folder: string, cacheKey: string) => join(folder, `${cacheKey}.json`)

export function leasePath(folder: string, cacheKey: string, leaseKey: string): string {
  return join(folder, `${cacheKey}.upload-${sha256Hex(leaseKey)}.lease`)
}

/** Only `<key>.json` is metadata: a cached file may well be called `results.json`. */
export function roleOf(fileName: string): 'meta' | 'lease' | 'data' | 'other' {
  if (/^[0-9a-f]{64}\.json$/.test(fileName)) return 'meta'
  if (/^[0-9a-f]{64}\.upload-[0-9a-f]{64}\.lease$/.test(fileName)) return 'lease'
  return /^[0-9a-f]{64}-/.test(fileName) && !/\.tmp-[0-9a-f-]{36}$/.test(fileName) ? 'data' : 'other'
}

export const keyIn = (fileName: string) => fileName.slice(0, 64)

/** What can't be read counts as missing: all of it can be fetched again. */
export async function findRecord(path: string): Promise<Record<string, unknown> | undefined> {
  const record = parseJson(await readFile(path, 'utf8').catch(() => ''))
  return isRecord(record) ? record : undefined
}
