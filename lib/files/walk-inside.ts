import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { isAbsolute, join, relative, sep } from 'node:path'

export interface WalkedEntry {
  path: string
  /** From the root, with forward slashes on every system. */
  relativePath: string
  dirent: Dirent
}

/** Everything below a folder, parents first. Links are reported and never followed, so the walk can't leave it. */
export function walkInside(root: string): AsyncGenerator<WalkedEntry> {
  return walk(root, '')
}

async function* walk(folder: string, prefix: string): AsyncGenerator<WalkedEntry> {
  for (const dirent of await readdir(folder, { withFileTypes: true })) {
    const entry = { path: join(folder, dirent.name), relativePath: prefix + dirent.name, dirent }
    yield entry
    if (dirent.isDirectory()) yield* walk(entry.path, `${entry.relativePath}/`)
  }
}

/** Whether a path is the root or lies below it. It compares names: resolve links first where they matter. */
export function isInside(root: string, path: string): boolean {
  const way = relative(root, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}
