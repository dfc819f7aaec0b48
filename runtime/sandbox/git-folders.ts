import { lstat, realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { readFileBounded } from '../../lib/files/read-bounded.ts'
import { isInside } from '../../lib/files/walk-inside.ts'
import { KiB } from '../../lib/pure/sizes.ts'
import { unlessMissing } from '../../lib/system-error.ts'

const submodulePath = /^\s*path\s*=\s*"?(.+?)"?\s*$/gm

/**
 * The real paths that must be read-only so that no command can choose what git runs in this root. Hooks and config
 * aren't enough: any new file there, such as `commondir`, may lead git to others.
 */
export async function gitPathsOf(root: string): Promise<string[]> {
  const own = await repositoryPathsOf(root)
  return own.length === 0 ? [] : [...own, ...(await submodulePathsOf(root))]
}

async function repositoryPathsOf(root: string): Promise<string[]> {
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

/** A plain `git status` enters each submodule, and obeys the settings of whatever repository it finds there. */
async function submodulePathsOf(root: string): Promise<string[]> {
  const list = join(root, '.gitmodules')
  // Git doesn't follow a link here either.
  if (!(await unlessMissing(lstat(list)))?.isFile()) return []
  // A list that can't be read is still kept as it is.
  const text = await readFileBounded(list, 256 * KiB).then(String, () => '')
  const folders = new Set(Array.from(text.matchAll(submodulePath), ([, name = '']) => resolve(root, name)))
  const paths = [list]
  for (const folder of folders) {
    if (folder === root || !isInside(root, folder) || !(await isRealFolder(folder))) continue
    const inner = await gitPathsOf(folder)
    // In one that isn't checked out, a command could make a repository of its own.
    paths.push(...(inner.length > 0 ? inner : [folder]))
  }
  return paths
}

async function isRealFolder(path: string): Promise<boolean> {
  const real = await realpath(path).catch(() => undefined)
  return real === path && (await lstat(path)).isDirectory()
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
