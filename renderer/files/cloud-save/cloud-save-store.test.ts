/*
 * Covers the store that runs cloud saves and the one behind the folder picker. The save tests use
 * a project fixture whose desktop channel is held or answered by the test. The picker tests
 * replace the drive API with mocks whose listings are resolved by hand, so each test decides in
 * which order answers arrive.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import { pass } from '../../base/page.fixture.ts'
import { aProject } from '../file-workbench.fixture.ts'
import { FolderPickerStore } from './folder-picker-store.ts'

const channel = 'vrd:cloud-transfer'
const request = { sourcePath: 'a.txt', parentId: null, destinationName: 'a.txt' }

// With consent the file holds "edited" and the picker opens for the empty path. Without it the
// file keeps "a" and pickingFor stays null.
test.each([
  [true, 'edited', ''],
  [false, 'a', null],
])('unsaved edits are saved first, or nothing is (agreed: %s)', async (agrees, text, pickingFor) => {
  const { files, documents, editing } = await aProject({ 'a.txt': 'a' }).start()
  Object.assign(window, { confirm: () => agrees })
  await documents.openFile('a.txt')
  editing.edit('a.txt', 'edited')
  await files.cloudSave.startCloudSave('')
  expect(files.cloudSave.state.pickingFor).toBe(pickingFor)
  expect(await files.access.requestFileAction('read', { path: 'a.txt' })).toMatchObject({ text })
})

test('one save runs at a time, and ends in its task', async () => {
  const { fake, start } = aProject()
  const { cloudSave, access } = (await start()).files
  const saves = fake.hold(channel)
  void cloudSave.runCloudSave(request)
  // The first save is still held, so this one is turned down. Its error shows up in operationError
  // and doesn't reject the call.
  await cloudSave.startCloudSave('')
  expect(access.state.operationError).toBe('请等待当前云盘保存完成。')
  await pass()
  // The optional call would silently skip a request that hasn't arrived yet, which is why pass is
  // awaited before it.
  saves[0]?.resolve({ kind: 'transfer-task', taskId: 't1' } as never)
  await pass()
  expect(cloudSave.state).toMatchObject({ pickingFor: null, save: { busy: false, taskId: 't1' } })
})

test('a name that is taken is retried as a version of that file, or under another name', async () => {
  const { fake, start } = aProject()
  const { cloudSave } = (await start()).files
  const details = { existing_node_id: 'node', expected_version_id: 'version' }
  // The refusal stands for the retries too, so each of them finds the details of the one before.
  fake.answer(channel, () => Promise.reject(new DesktopError('CLOUD_NAME_EXISTS', '已有同名项目。', details)))
  await cloudSave.runCloudSave(request)
  await cloudSave.retryCloudSave({ createVersion: true })
  await cloudSave.retryCloudSave({ destinationName: 'b.txt' })
  const place = { kind: 'save-local', projectId: 'p1', sourcePath: 'a.txt', parentId: null }
  // The first request is cut off. The version retry carries no destinationName, and the rename
  // carries no version ids.
  expect(fake.asked(channel).slice(1)).toEqual([
    { ...place, versionNodeId: 'node', expectedVersionId: 'version' },
    { ...place, destinationName: 'b.txt' },
  ])
})

function aPicker() {
  const listings: Deferred<unknown>[] = []
  const list = vi.fn((_query: object) => {
    const listing = deferred<unknown>()
    listings.push(listing)
    return listing.promise
  })
  const createFolder = vi.fn()
  const picker = new FolderPickerStore({ list, createFolder } as never)
  // Starting the picker already asks for a listing, so listings[0] belongs to the start and the
  // first goTo of a test is answered through listings[1].
  onTestFinished(picker.start())
  return { picker, listings, list, createFolder }
}

test('the picker drops a listing that a later one has overtaken, and adds further pages', async () => {
  const { picker, listings, list } = aPicker()
  const shared = picker.goTo([], 'shared')
  listings[1]?.resolve({ items: [{ id: 'hers' }], next_cursor: 'c1' })
  await shared
  // This answer to the first request comes last and must not replace "hers".
  listings[0]?.resolve({ items: [{ id: 'mine' }] })
  const more = picker.browser.load()
  listings[2]?.resolve({ items: [{ id: 'his' }] })
  await more
  expect(list.mock.lastCall?.[0]).toMatchObject({ scope: 'shared', before: 'c1' })
  const { folders, cursor, loading } = picker.browser.state
  expect(folders).toEqual([{ id: 'hers' }, { id: 'his' }])
  expect(cursor).toBeUndefined()
  expect(loading).toBe(false)
})

test('a new folder is made in the one that is open, and a refusal stands until the user moves on', async () => {
  const { picker, listings, createFolder } = aPicker()
  const entering = picker.goTo([{ id: 'lab', name: 'lab' }])
  listings[1]?.resolve({ items: [] })
  await entering
  createFolder.mockRejectedValueOnce(new Error('已有同名项目。'))
  picker.typeFolderName(' data ')
  await picker.createFolder()
  // The name arrives trimmed, with the id of the open folder as its parent.
  expect(createFolder.mock.lastCall).toEqual(['data', 'lab'])
  expect(picker.state.createError).toBe('已有同名项目。')
  // Not awaited, because the error has to be gone as soon as goTo is called, before the listing
  // answers.
  void picker.goTo([])
  expect(picker.state.createError).toBe('')
})

test('a place that is chosen while a folder is being made stays chosen', async () => {
  const { picker, listings, createFolder } = aPicker()
  const entering = picker.goTo([{ id: 'lab', name: 'lab' }])
  listings[1]?.resolve({ items: [] })
  await entering
  picker.typeFolderName('data')
  const creating = picker.createFolder()
  // This runs while createFolder still waits for the API. When that continues, the open path is no
  // longer the one it began with, so it doesn't go back to "lab".
  void picker.goTo([], 'shared')
  await creating
  expect(createFolder).toHaveBeenCalledOnce()
  expect(picker.browser.state).toMatchObject({ scope: 'shared', path: [] })
})
