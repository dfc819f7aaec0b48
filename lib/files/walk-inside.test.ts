/*
 * Checks the walk against a real folder tree with a link out of it, and the test for being inside
 * against bare path names that need not exist.
 */
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { isInside, walkInside } from './walk-inside.ts'

test('the walk names a link but does not go where it points', async () => {
  const root = await temporaryFolder()
  const outside = await temporaryFolder()
  await mkdir(join(root, 'data'))
  await writeFile(join(root, 'data', 'counts.csv'), '')
  await writeFile(join(outside, 'secret'), '')
  await symlink(outside, join(root, 'link'))

  const walked = []
  for await (const { relativePath } of walkInside(root)) walked.push(relativePath)

  // Sorted, because the order in which a folder lists its entries isn't fixed.
  expect(walked.sort()).toEqual(['data', 'data/counts.csv', 'link'])
})

// `..notes` only begins like a step upwards, and `/project-copy` only shares a prefix of letters
// with the root.
test.each([
  ['/project', true],
  ['/project/a/b', true],
  ['/project/..notes', true],
  ['/', false],
  ['/project/../other', false],
  ['/project-copy', false],
])('%s inside /project: %s', (path, inside) => {
  expect(isInside('/project', path)).toBe(inside)
})
