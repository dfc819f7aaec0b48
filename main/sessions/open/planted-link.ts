import { lstat, readlink, realpath } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join, parse, resolve, sep } from 'node:path'
import { isInside } from '../../../lib/files/walk-inside.ts'

const maxLinks = 40

/**
 * Whether the way to a folder leads through a link that lies where sandboxed commands can write. An agent may have
 * put it there, and following it would make its target writable too.
 */
export async function leadsThroughPlantedLink(
  folder: string,
  projectFolders: string[],
  temporaryFolders = ['/tmp', tmpdir()],
): Promise<boolean> {
  const links = await linksOnTheWay(folder)
  if (links.length === 0) return false
  const writable = await Promise.all(
    [...projectFolders, ...temporaryFolders].map(path => realpath(path).catch(() => path)),
  )
  return links.some(link => writable.some(place => isInside(place, dirname(link))))
}

/** Each by its own real place. */
async function linksOnTheWay(folder: string): Promise<string[]> {
  const links: string[] = []
  let reached = parse(resolve(folder)).root
  const ahead = resolve(folder).slice(reached.length).split(sep)
  while (ahead.length > 0 && links.length < maxLinks) {
    const next = join(reached, ahead.shift() ?? '')
    const entry = await lstat(next).catch(() => undefined)
    if (!entry?.isSymbolicLink()) {
      reached = next
      continue
    }
    links.push(next)
    const target = await readlink(next)
    const { root } = parse(target)
    reached = root || reached
    ahead.unshift(...target.slice(root.length).split(sep))
  }
  return links
}
