/*
 * Tells where a path really leads and what can be found there. Links are resolved before the
 * second containment test, so a path that leaves the directory through a link ends as
 * `outside_project`.
 */
import { lstat, realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import type { FileAvailability } from '../../../../common/conversation/index.ts'
import { isInside } from '../../../../lib/files/walk-inside.ts'
import { inspectDeliverable } from '../../tools/deliverables/inspect-deliverable.ts'

export interface ResolvedPath {
  path: string
  availability: FileAvailability
}

/** `directory` is a real path. Nothing outside it is opened. */
export async function resolvePath(given: string, directory: string, check: () => Promise<void>): Promise<ResolvedPath> {
  const absolute = resolve(directory, given)
  // A path that is outside by its text alone isn't looked up on disk.
  const path = isInside(directory, absolute) ? await nearestRealPath(absolute) : absolute
  if (!isInside(directory, path)) return { path, availability: 'outside_project' }
  if ('file' in (await inspectDeliverable(path, directory, check))) return { path, availability: 'readable' }
  const status = await lstat(path).catch(() => undefined)
  return { path, availability: status ? 'unavailable' : 'missing' }
}

function nearestRealPath(path: string): Promise<string> {
  // What can't be resolved keeps its name below the nearest ancestor that can: `link/new/x.md`
  // becomes the target of `link` plus `new/x.md`. The file system's root is its own parent and
  // ends the recursion.
  const parent = dirname(path)
  return realpath(path).catch(async () =>
    parent === path ? path : join(await nearestRealPath(parent), basename(path)),
  )
}
