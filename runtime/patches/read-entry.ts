import { isUtf8 } from 'node:buffer'
import type { BigIntStats } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { withPinnedEntry } from '../../lib/files/pinned-folder.ts'
import { openWithoutFollowing, readBounded } from '../../lib/files/read-bounded.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { unlessMissing } from '../../lib/system-error.ts'

export const textLimitBytes = 16 * MiB

interface Entry {
  status: BigIntStats
  /** Only of a regular UTF-8 file within the limit. */
  text?: string
}

export const statusOf = (path: string) => unlessMissing(lstat(path, { bigint: true }))

/**
 * The runtime can read what no command can, its own environment for one, and a command may be swapping links into
 * the path. So the folder is pinned, and status and text come from one handle.
 */
export function readEntry(path: string): Promise<Entry | undefined> {
  return unlessMissing(
    withPinnedEntry(path, async pinned => {
      const status = await lstat(pinned, { bigint: true })
      return status.isFile() && status.size <= textLimitBytes ? readRegularFile(pinned) : { status }
    }),
  )
}

async function readRegularFile(path: string): Promise<Entry> {
  const file = await openWithoutFollowing(path)
  try {
    const status = await file.stat({ bigint: true })
    if (!status.isFile()) return { status }
    const bytes = await readBounded(file.createReadStream({ autoClose: false }), textLimitBytes)
    return { status, text: isUtf8(bytes) ? bytes.toString() : undefined }
  } finally {
    await file.close()
  }
}
