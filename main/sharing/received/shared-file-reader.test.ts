/*
 * Tests how the content of a shared file is previewed and downloaded, from sharing it to refusing
 * it. Each test shares a file through its own sharer and then asks for it as the window would. The
 * services' faults replace single answers, which shows what happens when bytes or names aren't
 * what the sender shared.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MiB } from '../../../lib/pure/sizes.ts'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { sampleFiles } from '../../../tests/support/services/messenger.ts'
import { faults } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { failureOf } from '../../account/account.fixture.ts'
import { aSharer, type Sharer } from '../sharing.fixture.ts'

const nothingAllowed = { download: false, saveCopy: false, forward: false }

/** The latest card's first file. A sender reads a share as its recipient does. */
async function latestFile({ services, cardsFrom }: Sharer) {
  const deliveryId = cardsFrom().at(-1) ?? ''
  const address = `GET /api/v1/collaboration/shares/${deliveryId}/content`
  // Read from the service directly, for the artifact id and for a genuine record that a test can
  // alter.
  const record = JSON.parse(await (await services.request(address, { token: services.tokenFor() })).text())
  return { record, file: { deliveryId, artifactId: record.files[0].artifact_id } }
}

/**
 * An `undefined` for the permissions takes the default, which allows the download; the table of
 * refused previews relies on this.
 */
async function aSharedFile(content: string | Uint8Array = '1,2', permissions = { ...nothingAllowed, download: true }) {
  const sharer = await aSharer()
  await sharer.writeFiles({ 'a.csv': content })
  await sharer.share(await sharer.fileSource('a.csv'), { permissions })
  const { record, file } = await latestFile(sharer)
  const preview = () => sharer.ask({ kind: 'preview-file', ...file })
  return { ...sharer, record, file, preview, download: () => sharer.ask({ kind: 'download-file', ...file }) }
}

test('a file is shown and saved until its share is revoked', async () => {
  const { services, world, ask, file, preview, download } = await aSharedFile()
  // No path to save to is set yet, so the download ends without saving, and the file must not have
  // been requested.
  expect(await download()).toEqual({ saved: false })
  expect(services.requests(/files\/artifact/)).toEqual([])
  expect((await preview()).file).toMatchObject({ name: 'a.csv', kind: 'csv', text: '1,2' })
  world.savePath = join(await temporaryFolder(), 'b.csv')
  expect(await download()).toEqual({ saved: true })
  expect(await readFile(world.savePath, 'utf8')).toBe('1,2')

  for (const _ of [1, 2]) await ask({ kind: 'revoke-delivery', deliveryId: file.deliveryId })
  // Both requests to revoke must carry the same key, so that the service can take the second for a
  // repetition.
  expect(new Set(services.requests(/revoke/).map(({ headers }) => headers['idempotency-key'])).size).toBe(1)
  expect(await failureOf(preview)).toBe('SHARE_UNAVAILABLE 分享已失效或无权查看。')
})

test('a file with one wrong byte is neither shown nor saved', async () => {
  const { services, world, preview, download } = await aSharedFile()
  const folder = await temporaryFolder()
  world.savePath = join(folder, 'kept.csv')
  await writeFile(world.savePath, 'mine')
  // As long as the real content `1,2`, so its size can't give it away. The fault holds for two
  // answers, one for each act.
  services.faults.next(/files\/artifact/, faults.answerWith(200, '1,3'), 2)
  for (const act of [preview, download]) expect(await failureOf(act)).toMatch(/^SHARE_FILE_CHANGED/)
  // The user's earlier file is untouched, and no partial file lies beside it.
  expect(await folderContents(folder)).toEqual({ 'kept.csv': 'mine' })
})

// Each size is one byte over its limit. The long text stays far below 20 MiB, so only the limit
// for text can refuse it.
test.each([
  ['without the permission', '1,2', nothingAllowed, '此分享未开放文件读取。'],
  ['over 20 MiB', Buffer.alloc(20 * MiB + 1), undefined, '超过 20 MiB 的分享文件请下载后查看。'],
  ['of too long a text', 'a'.repeat(2 * MiB + 1), undefined, '文本过大，请下载后查看。'],
])('there is no preview %s', async (_name, content, permissions, refusal) => {
  await expect((await aSharedFile(content, permissions)).preview()).rejects.toThrow(refusal)
})

test("a file among merged messages can be saved, and its sender's name for it is no path", async () => {
  const sharer = await aSharer()
  const { services, messenger, trial, friend, world, ask, share } = sharer
  const chat = messenger.direct(trial, friend)
  const messageIds = [messenger.send(chat, friend, sampleFiles.textFile('引物.txt', 'ATGC'))]
  const { source } = await ask({ kind: 'direct-source', threadId: chat.id, messageIds })
  await share(source, { permissions: nothingAllowed })
  const { record, file } = await latestFile(sharer)
  // The share allows nothing, yet a file among merged messages can be read, unlike the single file
  // in the table above.
  expect((await ask({ kind: 'preview-file', ...file })).file.text).toBe('ATGC')

  // In turn: an absolute path, a relative one with backslashes and a drive colon, a bare parent
  // folder, and a right-to-left override that makes the last name look like `aexe.pdf`.
  for (const file_name of ['/home/lin/.ssh/authorized_keys', '..\\..\\C:run.bat', '..', 'a\u202efdp.exe']) {
    services.faults.next(/content$/, faults.answerWith(200, { ...record, files: [{ ...record.files[0], file_name }] }))
    await ask({ kind: 'download-file', ...file })
  }
  // Only the last part of a path is left, the colon and the override become underscores, and a
  // name with nothing usable becomes `attachment`.
  expect(world.proposedNames).toEqual(['authorized_keys', 'C_run.bat', 'attachment', 'a_fdp.exe'])
})
