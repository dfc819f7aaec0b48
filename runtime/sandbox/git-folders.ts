import { lstat, realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { KiB } from '../../lib/pure/sizes.ts'
import { readFileBounded } from '../../lib/read-bounded.ts'
import { unlessMissing } from '../../lib/system-error.ts'

/**
 * The real paths that must be read-only so that no command can choose what git runs in this root. Hooks and config
 * aren't enough: any new file there, such as `commondir`, may lead git to others.
 */
export async function gitPathsOf(root: string): Promise<string[]> {
  const path = join(root, '.git')
  const status = await unlessMissing(lstat(path))
  if (!status) return []
  // No mount keeps a link from being replaced, except one of its whole folder.
  if (status.isSymbolicLink()) return [root, await realpath(path).catch(() => root)]
  if (status.isDirectory()) return [path]
  // In a worktree or a submodule it is a file that names the folder.
  const own = await folderNamedIn(path, root)
  const common = own && (await folderNamedIn(join(own, 'commondir'), own))
  return [path, own, common].filter(each => each !== undefined)
}

async function folderNamedIn(file: string, base: string): Promise<string | undefined> {
  try {
    const text = (await readFileBounded(file, 8 * KiB)).toString()
    return await realpath(resolve(base, text.replace(/^gitdir: /, '').trimEnd()))
  } catch {
    // What leads nowhere names no repository.
    return undefined
  }
}
