import { access, constants, statfs } from 'node:fs/promises'
import { dirname } from 'node:path'
import { MiB } from '../../../lib/pure/sizes.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

/** A Chromium that can't write its profile doesn't fail: it never answers. */
const leastFreeBytes = 16 * MiB

/** Fails as the file system would for a folder that is read-only or as good as full. It need not exist yet. */
export async function requireWritableFolder(folder: string): Promise<void> {
  const disk = await unlessMissing(statfs(folder))
  if (!disk) return folder === dirname(folder) ? undefined : requireWritableFolder(dirname(folder))
  await access(folder, constants.W_OK)
  // Some network and virtual file systems give no size at all.
  if (disk.blocks > 0 && disk.bavail * disk.bsize < leastFreeBytes) {
    throw Object.assign(new Error(`ENOSPC: too little space left for '${folder}'`), { code: 'ENOSPC' })
  }
}
