import { realpath } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { SandboxPolicy } from '../../common/runtime/index.ts'
import { isInside } from '../../lib/files/walk-inside.ts'
import { unlessMissing } from '../../lib/system-error.ts'
import type { Environment } from '../config/config.ts'
import { gitPathsOf } from './git-folders.ts'
import { type ResolvedRoots, rootNamesOf } from './roots.ts'

export interface Area {
  /** A real path. */
  path: string
  access: 'write' | 'read' | 'none'
}

/** What a sandbox policy allows on this machine. Commands, patches and the image tool are all held to it. */
export interface Confinement {
  /** Outer ones first: the last area that holds a path decides. What none holds is read-only. */
  areas: Area[]
  network: boolean
}

interface Places {
  cwd: string
  roots: ResolvedRoots
  environment: Environment
  /** Read-only even inside a writable folder. A root inside one of them is writable. */
  guardedFolders: string[]
  /** Not even readable, whatever lies inside them. */
  hiddenFolders: string[]
}

/** Nothing for full access. */
export async function confinementOf(policy: SandboxPolicy, places: Places): Promise<Confinement | undefined> {
  if (policy.type === 'dangerFullAccess') return undefined
  const hidden = await existing(places.hiddenFolders)
  if (policy.type === 'readOnly') return { areas: hiding(hidden, []), network: false }
  return { areas: hiding(hidden, await workspaceAreasOf(policy, places)), network: policy.networkAccess }
}

async function workspaceAreasOf(policy: SandboxPolicy, places: Places): Promise<Area[]> {
  const { projects, temporary } = rootNamesOf(policy, places.cwd, places.environment)
  const roots = await unmovedRoots([...projects, ...temporary], places.roots)
  const gitPaths = await Promise.all(
    roots.filter(root => projects.includes(root.name)).map(root => gitPathsOf(root.path)),
  )
  const guarded = new Set([...(await existing(places.guardedFolders)), ...gitPaths.flat()])
  const areas = [...guarded].map((path): Area => ({ path, access: 'read' })).sort(outerFirst)
  for (const { name, path } of roots.sort((a, b) => a.name.length - b.name.length)) {
    // A root inside a writable folder adds nothing, and may have been a command's link before the thread got it.
    if (mayWrite({ areas }, name) || areas.some(area => area.path === path)) continue
    areas.push({ path, access: 'write' })
    areas.sort(outerFirst)
  }
  return areas
}

async function unmovedRoots(names: string[], resolved: ResolvedRoots) {
  const roots = await Promise.all(
    names.map(async name => {
      const path = resolved[name]
      return path && (await realpath(path).catch(() => undefined)) === path ? [{ name, path }] : []
    }),
  )
  return roots.flat()
}

/** An area inside a hidden folder would be mounted over the cover, and show again. */
function hiding(hidden: string[], areas: Area[]): Area[] {
  const covers = hidden
    .filter(path => !hidden.some(other => other !== path && isInside(other, path)))
    .map((path): Area => ({ path, access: 'none' }))
  return [...covers, ...areas.filter(area => !isHidden({ areas: covers }, area.path))].sort(outerFirst)
}

const outerFirst = (a: Area, b: Area) => a.path.length - b.path.length

async function existing(paths: string[]): Promise<string[]> {
  const real = await Promise.all(paths.map(path => unlessMissing(realpath(path))))
  return real.filter(path => path !== undefined)
}

type Areas = Pick<Confinement, 'areas'>

const accessTo = ({ areas }: Areas, realPath: string) =>
  areas.findLast(area => isInside(area.path, realPath))?.access ?? 'read'

export const mayWrite = (confinement: Areas, realPath: string) => accessTo(confinement, realPath) === 'write'

const isHidden = (confinement: Areas, realPath: string) => accessTo(confinement, realPath) === 'none'

/** For the tools that read in the runtime's own process, where no mount covers anything. */
export function refuseHidden(confinement: Confinement | undefined, realPath: string): void {
  if (confinement && isHidden(confinement, realPath)) {
    throw new Error(`${realPath} belongs to the application and is hidden from this task.`)
  }
}

/**
 * The areas, and every writable folder above one. Otherwise a command could rename such a folder and put a folder
 * or a link of its own in the area's place; a mount point can't be renamed.
 */
export function mountsOf(confinement: Confinement): Area[] {
  const mounts = new Map(confinement.areas.map(area => [area.path, area]))
  for (const area of confinement.areas) {
    for (let path = dirname(area.path); !mounts.has(path) && mayWrite(confinement, path); path = dirname(path)) {
      mounts.set(path, { path, access: 'write' })
    }
  }
  return [...mounts.values()].sort(outerFirst)
}
