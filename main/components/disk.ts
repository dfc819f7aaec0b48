/*
 * Answers questions about the disk for the components: how much room is left, and whether a file
 * is the expected one.
 */
import { stat, statfs } from 'node:fs/promises'
import { digestFile } from '../../lib/files/digest-file.ts'
import { unlessMissing } from '../../lib/system-error.ts'

export interface ExpectedFile {
  bytes: number
  sha256: string
}

export async function freeBytes(folder: string): Promise<number> {
  // `bavail` leaves out the blocks reserved for the superuser, which `bfree` would count.
  const { bavail, bsize } = await statfs(folder)
  return bavail * bsize
}

export async function hasSize(path: string, bytes: number): Promise<boolean> {
  const found = await unlessMissing(stat(path))
  return Boolean(found?.isFile()) && found?.size === bytes
}

export async function isExpectedFile(path: string, { bytes, sha256 }: ExpectedFile): Promise<boolean> {
  // The size is compared first, so that a missing or incomplete file costs no digest.
  return (await hasSize(path, bytes)) && (await digestFile(path)).sha256 === sha256
}
