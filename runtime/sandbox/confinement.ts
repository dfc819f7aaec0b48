import { realpath } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import type { SandboxPolicy } from '../../common/runtime/index.ts'
import { unlessMissing } from '../../lib/system-error.ts'
import { isInside } from '../../lib/walk-inside.ts'

interface Area {
  /** A real path. */
  path: string
  writable: boolean
}

/** What a sandbox policy allows on this machine. Commands and patches are both held to it. */
export interface Confinement {
  /** Outer ones first: the last area that holds a path decides. What none holds is read-only. */
  areas: Area[]
  network: boolean
}

interface Surroundings {
  cwd: string
  temporaryFolder: string | undefined
  /** Read-only even inside a writable folder, since what is written there would later run outside the sandbox. */
  guardedFolders: string[]
}

/** Nothing for full access. */
export async function confinementOf(policy: SandboxPolicy, around: Surroundings): Promise<Confinement | undefined> {
  if (policy.type === 'dangerFullAccess') return undefined
  if (policy.type === 'readOnly') return { areas: [], network: false }
  const roots = [
    around.cwd,
    ...policy.writableRoots,
    ...(policy.excludeSlashTmp ? [] : ['/tmp']),
    ...(policy.excludeTmpdirEnvVar || !around.temporaryFolder ? [] : [around.temporaryFolder]),
  ]
  const guarded = await existing(around.guardedFolders)
  const areas = guarded.map(path => ({ path, writable: false })).sort(outerFirst)
  for (const root of roots.map(path => resolve(around.cwd, path)).sort((a, b) => a.length - b.length)) {
    // A root inside a writable folder adds nothing, and a command may have put a link to anywhere in its place.
    const path = mayWrite({ areas }, root) ? undefined : await unlessMissing(realpath(root))
    if (!path || areas.some(area => area.path === path)) continue
    areas.push({ path, writable: true })
    areas.sort(outerFirst)
  }
  return { areas, network: policy.networkAccess }
}

const outerFirst = (a: Area, b: Area) => a.path.length - b.path.length

async function existing(paths: string[]): Promise<string[]> {
  const real = await Promise.all(paths.map(path => unlessMissing(realpath(path))))
  return real.filter(path => path !== undefined)
}

export function mayWrite({ areas }: Pick<Confinement, 'areas'>, realPath: string): boolean {
  return areas.findLast(area => isInside(area.path, realPath))?.writable ?? false
}

/**
 * The areas, and every writable folder above one. Otherwise a command could rename such a folder and put a folder
 * or a link of its own in the area's place; a mount point can't be renamed.
 */
export function mountsOf(confinement: Confinement): Area[] {
  const mounts = new Map(confinement.areas.map(area => [area.path, area]))
  for (const area of confinement.areas) {
    for (let path = dirname(area.path); !mounts.has(path) && mayWrite(confinement, path); path = dirname(path)) {
      mounts.set(path, { path, writable: true })
    }
  }
  return [...mounts.values()].sort(outerFirst)
}
