import { execFileSync, spawnSync } from 'node:child_process'
import { chmod, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { onTestFinished, type TestContext } from 'vitest'
import { hasErrorCode } from '../../../lib/system-error.ts'
import { temporaryFolder } from '../temporary-folder.ts'

/** A file system of its own, since permissions mean nothing to root. Skips the test where mounting isn't allowed. */
export async function smallDisk({ skip }: Pick<TestContext, 'skip'>, sizeBytes = 256 * 1024) {
  const folder = await temporaryFolder()
  const mounted = spawnSync('mount', ['-t', 'tmpfs', '-o', `size=${sizeBytes}`, 'tmpfs', folder]).status === 0
  skip(!mounted, 'This user may not mount a file system')
  onTestFinished(() => void execFileSync('umount', ['--lazy', folder]))

  const filler = join(folder, 'filler')
  const remount = (mode: 'ro' | 'rw') => void execFileSync('mount', ['-o', `remount,${mode}`, folder])
  return {
    folder,
    async fill() {
      await writeFile(filler, Buffer.alloc(sizeBytes)).catch(error => {
        if (!hasErrorCode(error, 'ENOSPC')) throw error
      })
    },
    makeReadOnly: () => remount('ro'),
    async repair() {
      remount('rw')
      await rm(filler, { force: true })
    },
  }
}

/** For a folder that is there already. Root is kept out by a mount, anybody else by the permissions. */
export async function whileReadOnly(folder: string, work: () => Promise<void>): Promise<void> {
  const isRoot = process.getuid?.() === 0
  if (isRoot) execFileSync('mount', ['--bind', '-o', 'ro', folder, folder])
  else await chmod(folder, 0o555)
  try {
    await work()
  } finally {
    if (isRoot) execFileSync('umount', ['--lazy', folder])
    else await chmod(folder, 0o755)
  }
}
