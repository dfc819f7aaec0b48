/*
 * Builds a small tree of folders and links anew for each case, and checks which project folders
 * count as reached through a link that lies in a writable place.
 */
import { mkdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { leadsThroughPlantedLink } from './planted-link.ts'

test.each([
  ['other/plain', false],
  ['moved', false],
  ['gone', false],
  ['other/link', true],
  ['other/link/below', true],
  ['chained', true],
  ['temporary/link', true],
  ['other/circle', true],
])('the project folder %s: %s', async (folder, expected) => {
  const root = await temporaryFolder()
  for (const path of ['other/plain', 'disk/below', 'temporary']) await mkdir(join(root, path), { recursive: true })
  const links = {
    moved: 'disk',
    chained: join(root, 'other/link'),
    'other/link': '../disk',
    'other/circle': 'circle',
    'temporary/link': '../disk',
  }
  for (const [path, target] of Object.entries(links)) await symlink(target, join(root, path))
  // The tested folder is itself a project folder. `moved` still gives false: its link lies in the
  // root, which is outside `other`, `disk` and `temporary`.
  const projects = [join(root, 'other'), join(root, folder)]
  expect(await leadsThroughPlantedLink(join(root, folder), projects, [join(root, 'temporary')])).toBe(expected)
})
