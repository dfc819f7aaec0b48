/*
 * Drives the view cache through its public calls on a real temporary folder: requests go in
 * through action, change pages through applyChanges. What was kept is read back either from the
 * same cache or from a second one on the same folder, which sees only what has reached the disk.
 * The caches of one test share one account object, so switching it affects them all, and their
 * clock stands still at 0.
 */
import { copyFile, mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ConversationViewSnapshot } from '../../../common/collaboration/index.ts'
import { aChangePage, aMessage, aView } from '../../../common/collaboration/records.fixture.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { anAccount } from '../account.fixture.ts'
import { base64Sealer } from '../sealer.fixture.ts'
import { ConversationViewCache } from './conversation-view-cache.ts'

async function aCache() {
  const folder = await temporaryFolder()
  const account = anAccount()
  const open = () => new ConversationViewCache({ folder, account, sealer: base64Sealer, clock: { now: () => 0 } })
  const cache = open()
  onTestFinished(() => cache.close())
  // The request is spread last, so a test can replace the current revision with a stale or
  // malformed one.
  const ask = (request: object) => cache.action({ revision: account.generation, ...request })

  /** What a start after a crash would find: the cache isn't closed first. */
  async function onDisk() {
    // The second cache only loads, so it has nothing unsaved and closing it leaves the file as it
    // was.
    const next = open()
    return next.action({ kind: 'load', revision: account.generation }).finally(() => next.close())
  }
  const fileOf = (owner: string, name: string) => join(folder, sha256Hex(owner), name)
  const save = (view: ConversationViewSnapshot) => ask({ kind: 'save', view })
  const ids = async () => (await ask({ kind: 'load' })).map(view => view.id)
  return { folder, account, cache, ask, save, ids, onDisk, fileOf }
}

test('views outlast a restart, sealed, and without what grants a right', async () => {
  const { folder, cache, save, onDisk } = await aCache()
  // The download path, the save path and the grant go because of their names, the preview path
  // because its value starts with blob:. The content path is neither, so it stays.
  const file = { content_path: '/c', download_path: '/d', save_path: '/s', file_grant_id: 'g', preview_path: 'blob:x' }
  const pin = { pinned: true, revision: 1, can_unpin: true }
  await save(
    aView('a', [aMessage(1, file)], { metadata: { m1: { message_id: 'm1', reply: null, discussion_count: 0, pin } } }),
  )
  await cache.close()

  const [view] = await onDisk()
  expect(view?.window.chunks[0]?.items).toEqual([aMessage(1, { content_path: '/c' })])
  // This right is stored as false and not left out, so the pin keeps its shape.
  expect(view?.metadata?.m1?.pin?.can_unpin).toBe(false)
  expect(JSON.stringify(await folderContents(folder))).not.toContain('text 1')
})

test('the least recently saved of 21 views goes', async () => {
  const { save, ids } = await aCache()
  // Views 0 to 19 fill the cache. Saving 0 again moves it behind 19, so when 20 comes as the 21st,
  // view 1 is the oldest and goes. That leaves 2 to 19, then 0 and 20.
  for (const id of [...Array(20).keys(), 0, 20]) await save(aView(String(id)))
  expect(await ids()).toEqual([...Array.from({ length: 18 }, (_, index) => String(index + 2)), '0', '20'])
})

test('a recall leaves the disk at once, with its quotes, and an older save does not bring it back', async () => {
  const { cache, save, onDisk } = await aCache()
  const reply = { message_id: 'm1', available: true, summary: 'text 1' }
  const view = aView('a', [aMessage(1), aMessage(2)], {
    metadata: { m2: { message_id: 'm2', reply, discussion_count: 0 } },
  })
  await save(view)
  // The save before it only scheduled a write, but a recall writes at once. That is why the disk
  // can be read next without closing the cache.
  await cache.applyChanges(aChangePage({ change_kind: 'recalled', message_id: 'm1' }), 1)
  // The pattern wants text 2 and refuses text 1 anywhere, which covers the quote in the metadata
  // of m2 as well as the message itself.
  expect(JSON.stringify(await onDisk())).toMatch(/^(?!.*text 1).*text 2/)

  // This view still carries the text of m1. The save merges the tombstones already known for the
  // conversation into it, and so buries the message again.
  await save(view)
  await cache.close()
  expect(JSON.stringify(await onDisk())).not.toContain('text 1')
})

test.each([
  ['its own removal', aChangePage({ change_kind: 'removed' }), ['b']],
  ['the end of a friendship', aChangePage({ entity_type: 'friendship', change_kind: 'permission' }), []],
  ['a reset', { ...aChangePage(), reset_required: true }, []],
])('after %s a view is gone, and a save on its way is ignored', async (_, page, left) => {
  const { cache, save, ids, onDisk } = await aCache()
  await save(aView('a'))
  await save(aView('b'))
  await cache.applyChanges(page, 1)
  // Each of the three pages dropped view a and noted its key as removed, so this save returns
  // without an error and without storing anything.
  await save(aView('a'))
  expect(await ids()).toEqual(left)
  expect((await onDisk()).map(view => view.id)).toEqual(left)
})

test('another account sees nothing, even with the first one’s file in its folder', async () => {
  const { account, cache, ask, save, ids, fileOf } = await aCache()
  await save(aView('a'))
  // Left unawaited on purpose: the load starts under the first account and must fail once the
  // account has changed under it.
  const late = ask({ kind: 'load' })
  account.switchTo('ben')
  await expect(late).rejects.toMatchObject({ code: 'SESSION_CHANGED', message: '账号已变更。' })
  await expect(ask({ kind: 'load', revision: 1 })).rejects.toThrow('请先登录当前账号。')

  await cache.close()
  await mkdir(fileOf('ben', ''))
  // The copied file is sealed with the first owner's key and name, so it can't be opened for the
  // second. Reading it then counts as finding no views.
  await copyFile(fileOf('anna', 'views.encrypted'), fileOf('ben', 'views.encrypted'))
  expect(await ids()).toEqual([])
})

test('with an unreadable key, views are kept in memory and the key stays as it is', async () => {
  const { cache, save, ids, fileOf } = await aCache()
  await mkdir(fileOf('anna', ''))
  // Damaged before the first request, so the cache never gets a usable key. It then has no file to
  // write to, and closing it with an unsaved view touches nothing on disk.
  await writeFile(fileOf('anna', 'key.encrypted'), 'damaged')
  await save(aView('a'))
  expect(await ids()).toEqual(['a'])
  await cache.close()
  expect(await readFile(fileOf('anna', 'key.encrypted'), 'utf8')).toBe('damaged')
})

// The first row fails on its revision, which is text and not an integer. The others take the valid
// revision from ask and so get past the session check to the handling of their kind.
test.each([
  [{ revision: '1' }, '无效的会话缓存请求。'],
  [{ kind: 'list' }, '无效的会话缓存操作。'],
  [{ kind: 'remove', conversationKind: 'other', id: 'a' }, '无效的会话。'],
  [{ kind: 'save', view: aView('a', Array(601).fill(aMessage(1))) }, '无效的会话快照。'],
])('a malformed request is refused (%#)', async (request, message) => {
  await expect((await aCache()).ask(request)).rejects.toThrow(message)
})
