import { existsSync, realpathSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** The file of an installed program, with links followed. */
export function findOnPath(name: string): string | undefined {
  const candidates = (process.env.PATH ?? '').split(delimiter).map(folder => join(folder, name))
  const found = candidates.find(candidate => existsSync(candidate))
  return found && realpathSync(found)
}
