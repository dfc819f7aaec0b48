import { link, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { moveEntry } from './move-entry.ts'

vi.mock('node:fs/promises', { spy: true })

async function moveWhereLinksFail(code: string) {
  const root = await temporaryFolder()
  await writeFile(join(root, 'a'), 'acgt')
  vi.mocked(link).mockRejectedValueOnce(Object.assign(new Error(code), { code }))
  const outcome = await moveEntry({ root, path: join(root, 'a') }, { root, path: join(root, 'b') }).catch(
    error => error.code,
  )
  return [outcome, await folderContents(root)]
}

test('a file is also renamed on a disk without hard links', async () => {
  expect(await moveWhereLinksFail('EPERM')).toEqual([undefined, { b: 'acgt' }])
})

test('a file stays when its target is on another disk', async () => {
  expect(await moveWhereLinksFail('EXDEV')).toEqual(['CROSS_VOLUME', { a: 'acgt' }])
})
