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
    ...policy.writableRoots.map(root => resolve(around.cwd, root)),
    ...(policy.excludeSlashTmp ? [] : ['/tmp']),
    ...(policy.excludeTmpdirEnvVar || !around.temporaryFolder ? [] : [around.temporaryFolder]),
  ]
  const [writable, guarded] = await Promise.all([existing(roots), existing(around.guardedFolders)])
  const areas = [...new Set([...writable, ...guarded])]
    .map(path => ({ path, writable: !guarded.includes(path) }))
    .sort((a, b) => a.path.length - b.path.length)
  return { areas, network: policy.networkAccess }
}

async function existing(paths: string[]): Promise<string[]> {
  const real = await Promise.all(paths.map(path => unlessMissing(realpath(path))))
  return real.filter(path => path !== undefined)
}

export function mayWrite({ areas }: Confinement, realPath: string): boolean {
  return areas.findLast(area => isInside(area.path, realPath))?.writable ?? false
}

/**
 * The areas, and every writable folder above one. Otherwise a command could rename such a folder and put a folder
 * or a link of its own in the area's place; a mount point can't be renamed.
 */
export function mountsOf(confinement: Confinement): Area[] {
  const mounts = new Map(confinement.areas.map(area => [area.path, area]))
  for (const area of confinement.areas) {
    for (let path = dirname(area.path); !mounts.has(path) && mayWrite(confinement, path); path = dirname(path))
      mounts.set(path, { path, writable: true })
  }
  return [...mounts.values()].sort((a, b) => a.path.length - b.path.length)
}
