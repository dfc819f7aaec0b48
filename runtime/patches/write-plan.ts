import type { BigIntStats } from 'node:fs'
import { open, rename, rm } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { PinnedFolder, withoutAnchors } from '../../lib/files/pinned-folder.ts'
import { newId } from '../../lib/pure/clock.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import { PatchError } from './parse-patch.ts'
import type { PlannedFile } from './plan-patch.ts'
import { statusOf } from './read-entry.ts'

interface StagedFile {
  file: PlannedFile
  folder: PinnedFolder
  target: string
  temporary: string
}

/**
 * Writes every new content beside its place before the first file is replaced, so that a full disk or a missing
 * right changes no file. Should a replacement fail even so, the error says which files were changed.
 */
export async function writePlan(files: PlannedFile[]): Promise<void> {
  const staged: StagedFile[] = []
  const changed: string[] = []
  try {
    // Removals come last: a move that stops half-way leaves two copies rather than none.
    for (const file of files.toSorted((a, b) => Number(!a.after) - Number(!b.after))) {
      const folder = await PinnedFolder.make(dirname(file.path))
      const next = {
        file,
        folder,
        target: folder.child(basename(file.path)),
        temporary: folder.child(`.${newId()}.tmp`),
      }
      staged.push(next)
      await stage(next)
    }
    for (const { file, target, temporary } of staged) {
      await (file.after ? rename(temporary, target) : rm(target))
      changed.push(file.path)
    }
  } catch (error) {
    const outcome = changed.length > 0 ? `Only these files were changed: ${changed.join(', ')}` : 'No file was changed.'
    throw new PatchError(`${withoutAnchors(messageOf(error))}\n${outcome}`, { cause: error })
  } finally {
    await Promise.allSettled(
      staged.map(({ folder, temporary }) => rm(temporary, { force: true }).finally(() => folder.close())),
    )
  }
}

async function stage({ file, target, temporary }: StagedFile): Promise<void> {
  // An approval may have taken days.
  if (fingerprintOf(await statusOf(target)) !== fingerprintOf(file.before)) {
    throw new PatchError(`${file.path} has changed since the patch was checked. Read it again.`)
  }
  if (!file.after) return
  const handle = await open(temporary, 'wx')
  try {
    if (file.after.mode !== undefined) await handle.chmod(file.after.mode)
    await handle.writeFile(file.after.text)
    await handle.sync()
  } finally {
    await handle.close()
  }
}

const fingerprintOf = (status?: BigIntStats) => status && [status.dev, status.ino, status.size, status.ctimeNs].join()
