/*
 * Decides whether a completed turn meets a plan's event condition: by session name or id, and for
 * artifacts also by a file.
 */
import { realpath, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { LocalPlan } from '../../../common/plans/index.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import type { CompletedTurn } from '../../sessions/index.ts'

export async function matchesEvent({ predicate, source, artifact }: LocalPlan, turn: CompletedTurn): Promise<boolean> {
  const { status, name, sessionId, cwd, artifacts } = turn
  if (status !== 'completed' || predicate === 'confirmed') return false
  const wanted = source?.trim().toLowerCase() ?? ''
  if (![name, sessionId].some(text => text.toLowerCase().includes(wanted))) return false
  if (predicate !== 'artifact') return true
  if (!cwd || !artifact) return false
  // Both paths are resolved against `cwd`, so relative and absolute forms match. A file that the
  // turn lists counts without a look at the disk.
  return artifacts.some(path => resolve(cwd, path) === resolve(cwd, artifact)) || hasArtifact(cwd, artifact)
}

async function hasArtifact(folder: string, path: string): Promise<boolean> {
  try {
    const root = await realpath(folder)
    const named = resolve(root, path)
    if (!isInside(root, named)) return false
    // Resolved a second time because a link inside the folder may point outside it.
    const file = await realpath(named)
    return isInside(root, file) && (await stat(file)).isFile()
  } catch {
    // A file that is missing, or can't be reached, meets no condition.
    return false
  }
}
