import { chmod, lstat, mkdir, open, readdir, readlink, rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { openWithoutFollowing } from '../../../lib/files/read-bounded.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { notRegularFileError, withEntry, withFolder } from '../guarded-path.ts'

/** Takes real paths. Unlike `fs.cp`, it pins each folder that it enters, so no link that appears meanwhile is followed. */
export async function copyEntry(source: string, target: string): Promise<void> {
  const status = await withEntry({ path: source }, from => lstat(from))
  if (status.isDirectory()) return copyFolder(source, target, status.mode & 0o777)
  await withEntry({ path: source }, from =>
    withEntry({ path: target }, async to =>
      status.isSymbolicLink() ? symlink(await readlink(from, 'buffer'), to) : copyFile(from, to),
    ),
  )
}

async function copyFolder(source: string, target: string, mode: number): Promise<void> {
  const names = await withFolder({ path: source }, folder => readdir(folder.child('.')))
  // The copy of a read-only folder has to be filled first.
  const writableMode = mode | 0o700
  await withEntry({ path: target }, to => mkdir(to, writableMode))
  for (const name of names) await copyEntry(join(source, name), join(target, name))
  if (mode !== writableMode) await withFolder({ path: target }, folder => chmod(folder.child('.'), mode))
}

async function copyFile(from: string, to: string): Promise<void> {
  const source = await openWithoutFollowing(from)
  try {
    const status = await source.stat()
    if (!status.isFile()) throw notRegularFileError()
    const target = await open(to, 'wx', status.mode & 0o777)
    try {
      for await (const chunk of source.createReadStream({ autoClose: false, highWaterMark: MiB })) {
        await target.writeFile(chunk)
      }
    } catch (error) {
      // A part of a file would pass for the whole.
      await rm(to, { force: true })
      throw error
    } finally {
      await target.close()
    }
  } finally {
    await source.close()
  }
}
