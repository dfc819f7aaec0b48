import { realpath } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { inBatches } from '../../../../lib/pure/in-batches.ts'

/** The folder that a chosen path lies in may be reached by a link. The chosen item itself is never followed. */
export async function withRealParent(path: string): Promise<string> {
  return join(await realpath(dirname(path)), basename(path))
}

/** As `withRealParent`, for thousands of dropped paths, most of which share a folder. */
export async function withRealParents(paths: string[], check: () => void): Promise<string[]> {
  const parents = new Map<string, string>()
  const resolved: string[] = []
  for (const batch of inBatches(paths, 200)) {
    for (const path of batch) {
      const parent = parents.get(dirname(path)) ?? (await realpath(dirname(path)))
      parents.set(dirname(path), parent)
      resolved.push(join(parent, basename(path)))
    }
    await setImmediate()
    check()
  }
  return resolved
}

/** Sorted, and without those that repeat or lie inside another. Windows doesn't tell letter cases apart. */
export function outermostPaths(paths: string[], platform: NodeJS.Platform): string[] {
  const sorted = paths
    .map(path => ({ path, key: sortKey(path, platform) }))
    .sort((one, other) => Number(one.key > other.key) - Number(one.key < other.key))
  const kept: typeof sorted = []
  for (const source of sorted) {
    const last = kept.at(-1)
    if (!last || !source.key.startsWith(last.key)) kept.push(source)
  }
  return kept.map(({ path }) => path)
}

/** Each name ends in the lowest character, so that a folder stands directly before all that is in it. */
function sortKey(path: string, platform: NodeJS.Platform): string {
  const names = platform === 'win32' ? path.toLowerCase().split(/[\\/]/) : path.split('/')
  return `${names.join('\0').replace(/\0$/, '')}\0`
}
