/*
 * Collects the small text files of one folder for as long as their JSON fits a byte budget. The
 * folder's real path is checked against the roots, then pinned while the names and the files are
 * read.
 */
import { readdir, realpath } from 'node:fs/promises'
import type { WorkspaceTextFile } from '../../../common/remote/index.ts'
import { withPinnedFolder } from '../../../lib/files/pinned-folder.ts'
import { readFileBounded } from '../../../lib/files/read-bounded.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { KiB } from '../../../lib/pure/sizes.ts'

const consideredEntries = 40
const fileLimitBytes = 64 * KiB

/** The small notes and tables that lie directly in a folder. No link is followed. */
export async function listWorkspaceTextFiles(
  folder: string,
  budgetBytes = 512 * KiB,
  roots?: string[],
): Promise<WorkspaceTextFile[]> {
  const real = await realpath(folder)
  if (roots && !roots.some(root => isInside(root, real))) throw new Error('MOBILE_FILE_SCOPE_CHANGED')
  return withPinnedFolder(real, async pinned => {
    // The cut comes before the filter on names, so a note that sorts after 40 other entries is not
    // offered.
    const names = (await readdir(pinned.child('.'))).sort((a, b) => a.localeCompare(b)).slice(0, consideredEntries)
    const files: WorkspaceTextFile[] = []
    let bytesLeft = budgetBytes
    for (const name of names.filter(it => /^[^.].*\.(md|csv|txt)$/i.test(it))) {
      // What is too large, no regular file or unreadable is only not offered.
      const bytes = await readFileBounded(pinned.child(name), fileLimitBytes).catch(() => undefined)
      // An empty file gives an empty buffer, which is truthy, so it is still offered.
      if (!bytes) continue
      const file = { name, text: bytes.toString() }
      const cost = Buffer.byteLength(JSON.stringify(file)) + 1
      // Goes on instead of stopping, as a smaller file further down may still fit.
      if (cost > bytesLeft) continue
      files.push(file)
      bytesLeft -= cost
    }
    return files
  })
}
