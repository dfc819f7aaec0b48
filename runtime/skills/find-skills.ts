import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { SkillListing, SkillRecord } from '../../common/runtime/index.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import { hasErrorCode } from '../../lib/system-error.ts'

export interface SkillFile {
  path: string
  scope: SkillRecord['scope']
  /** Changes whenever the file does. */
  version: string
}

export interface FoundSkills {
  files: SkillFile[]
  errors: SkillListing['errors']
}

/** Nearest first. Each holds one folder for each skill. */
const placesFor = (home: string, cwd: string): [SkillRecord['scope'], string][] => [
  ['repo', join(cwd, '.virelo', 'skills')],
  ['user', join(home, 'skills')],
  ['admin', '/etc/virelo/skills'],
  ['system', '/usr/share/virelo/skills'],
]

/** Looks at names and times only, so it is cheap enough to be repeated. The order is always the same. */
export async function findSkills(home: string, cwd: string): Promise<FoundSkills> {
  const found: FoundSkills = { files: [], errors: [] }
  const noteFailureOf = (path: string) => (error: unknown) => {
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR')) found.errors.push({ path, message: messageOf(error) })
    return undefined
  }
  for (const [scope, place] of placesFor(home, cwd)) {
    const names = (await readdir(place).catch(noteFailureOf(place))) ?? []
    for (const name of names.sort()) {
      const path = join(place, name, 'SKILL.md')
      const status = await stat(path).catch(noteFailureOf(path))
      if (status?.isFile()) found.files.push({ path, scope, version: [status.ino, status.size, status.ctimeMs].join() })
    }
  }
  return found
}
