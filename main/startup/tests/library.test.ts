/*
 * Takes files through the library as a signed-in user: up in chunks by way of a staging folder,
 * then listed, previewed and downloaded again. The transfer helper adds the account revision to a
 * request and unwraps the answer, while the token from 'begin' ties the later chunks and the
 * upload together. The staging folder on disk is looked at directly, to see that nothing stays
 * behind after an upload, a sign-out or a restart.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ResourceTransferAnswers } from '../../../common/drive/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aSignedInDesktop } from './signed-in-desktop.fixture.ts'

async function aLibraryUser() {
  const services = await startServices()
  const folder = await temporaryFolder()
  const desktop = await aSignedInDesktop(services, folder)
  // A refusal is thrown as its code, so callers deal with values alone. The cast means that the
  // compiler doesn't check the fields against the kind.
  async function transfer<Kind extends keyof ResourceTransferAnswers>(kind: Kind, fields: object) {
    const result = await desktop.ask('vrd:resource-transfer', { kind, revision: desktop.revision, ...fields } as never)
    if (!result.ok) throw new Error(result.code)
    return result.value as ResourceTransferAnswers[Kind]
  }
  return { ...desktop, services, folder, transfer, staging: join(desktop.paths.userData, 'resource-transfers') }
}

test('a file goes up in chunks, is listed and previewed, and comes down the same', async () => {
  const { services, shell, ask, transfer, staging } = await aLibraryUser()
  const folderId = services.office.assets.addFolder(services.trial.id, '数据')
  // The size has to match what follows: 'a,b\n' is 4 bytes at offset 0 and '1,2' is 3 bytes at
  // offset 4, which makes 7.
  const { token } = await transfer('begin', { name: '结果.csv', size: 7, folderId })
  await transfer('chunk', { token, offset: 0, bytes: Buffer.from('a,b\n') })
  await transfer('chunk', { token, offset: 4, bytes: Buffer.from('1,2') })
  const { reply } = await transfer('upload', { token })
  const { id } = JSON.parse(Buffer.from(reply.bytes).toString()).asset
  // The folder itself is still there, as reading a missing one would reject; only its contents are
  // gone.
  expect(await readdir(staging)).toEqual([])

  expect(await ask('vrd:library-list', folderId)).toMatchObject({
    value: { items: [{ id, name: '结果.csv', size: 7 }] },
  })
  expect(await ask('vrd:library-preview', id)).toMatchObject({ value: { kind: 'csv', text: 'a,b\n1,2' } })

  const chosen = join(await temporaryFolder(), 'copy.csv')
  shell.dialogs.saveDialogs.answer(chosen)
  await transfer('download', { id })
  expect(await readFile(chosen, 'utf8')).toBe('a,b\n1,2')
})

test('a large file is previewed only when the user says so', async () => {
  const { services, shell, transfer } = await aLibraryUser()
  // 20.5 MiB is 21,495,808 bytes, a whole number as the array needs, and it shows up as '20.5 MiB'
  // in the question below.
  const { id } = services.office.assets.add(services.trial.id, { name: 'a.tif', bytes: new Uint8Array(20.5 * MiB) })
  shell.dialogs.messageBoxes.answer('取消', '仍然打开')
  expect(await transfer('preview', { id })).toEqual({ allowed: false })
  expect(await transfer('preview', { id })).toEqual({ allowed: true })
  expect(shell.dialogs.messageBoxes.shown[0]?.detail).toBe('a.tif · 20.5 MiB；加载可能较慢。')
})

test('what is staged outlasts neither a sign-out nor a crash', async () => {
  const { services, folder, ask, shutdown, transfer, staging } = await aLibraryUser()
  await transfer('begin', { name: 'a.csv', size: 1, folderId: null })
  await ask('vrd:logout')
  // Polled, because the cleaning may still be under way when the sign-out has been answered.
  await expect.poll(() => readdir(staging), { timeout: 10_000 }).toEqual([])

  await shutdown.shutdownServices()
  await mkdir(staging, { recursive: true })
  // Planted while no desktop runs, as a crash would leave it: no shutdown has had a chance to
  // remove it.
  await writeFile(join(staging, 'left'), '')
  await aSignedInDesktop(services, folder)
  // Starting again removes the whole folder, not just what was in it.
  await expect(readdir(staging)).rejects.toMatchObject({ code: 'ENOENT' })
})
