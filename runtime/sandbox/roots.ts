import { realpathSync } from 'node:fs'
import { resolve } from 'node:path'
import type { SandboxPolicy } from '../../common/runtime/index.ts'
import type { Environment } from '../config/config.ts'

/** The real path that each root had when the thread first got it, by the root's absolute name. */
export type ResolvedRoots = Readonly<Record<string, string>>

/** The absolute names of the folders that a policy may make writable. */
export function rootNamesOf(policy: SandboxPolicy, cwd: string, { TMPDIR }: Environment) {
  const own = policy.type === 'workspaceWrite' ? policy : undefined
  const absolute = (names: string[]) => names.map(name => resolve(cwd, name))
  return {
    projects: absolute(['.', ...(own?.writableRoots ?? [])]),
    temporary: absolute([
      ...(own?.excludeSlashTmp ? [] : ['/tmp']),
      ...(own?.excludeTmpdirEnvVar || !TMPDIR ? [] : [TMPDIR]),
    ]),
  }
}

/** A root is never resolved again: a thread that works around it could by then have made it a link to anywhere. */
export function resolveNewRoots(known: ResolvedRoots, names: string[]): ResolvedRoots {
  return { ...known, ...Object.fromEntries(names.map(name => [name, known[name] ?? realPathOrName(name)])) }
}

function realPathOrName(name: string): string {
  try {
    return realpathSync.native(name)
  } catch {
    // It becomes writable should a real folder of that name appear.
    return name
  }
}
