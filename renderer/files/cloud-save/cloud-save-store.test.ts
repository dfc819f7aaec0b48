import { expect, onTestFinished, test, vi } from 'vitest'
import type { DriveNode } from '../../../common/drive/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import { pass } from '../../base/page.fixture.ts'
import { aProject } from '../file-workbench.fixture.ts'
import { FolderPickerStore } from './folder-picker-store.ts'

const channel = 'vrd:cloud-transfer'
const request = { sourcePath: 'a.txt', parentId: null, destinationName: 'a.txt' }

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
  await cloudSave.startCloudSave('')
  expect(access.state.operationError).toBe('请等待当前云盘保存完成。')
  await pass()
  saves[0]?.resolve({ kind: 'transfer-task', taskId: 't1' } as never)
  await pass()
  expect(cloudSave.state).toMatchObject({ pickingFor: null, save: { busy: false, taskId: 't1' } })
})

test('a name that is taken is retried as a version of that file, or under another name', async () => {
  const { fake, start } = aProject()
  const { cloudSave } = (await start()).files
  const details = { existing_node_id: 'node', expected_version_id: 'version' }
  fake.answer(channel, () => Promise.reject(new DesktopError('CLOUD_NAME_EXISTS', '已有同名项目。', details)))
  await cloudSave.runCloudSave(request)
  await cloudSave.retryCloudSave({ createVersion: true })
  await cloudSave.retryCloudSave({ destinationName: 'b.txt' })
  const place = { kind: 'save-local', projectId: 'p1', sourcePath: 'a.txt', parentId: null }
  expect(fake.asked(channel).slice(1)).toEqual([
    { ...place, versionNodeId: 'node', expectedVersionId: 'version' },
    { ...place, destinationName: 'b.txt' },
  ])
})

function aPicker() {
  const listings: Deferred<unknown>[] = []
  const get = vi.fn((_path: string, _options?: object) => {
    const listing = deferred<unknown>()
    listings.push(listing)
    return listing.promise
  })
  const picker = new FolderPickerStore({ get, post: vi.fn() } as never)
  onTestFinished(picker.start())
  return { picker, listings, get }
}

const aFolder = (id: string, effective_permission = 'read') => ({ id, name: id, effective_permission }) as DriveNode

test('the picker drops a listing that a later one has overtaken, and adds further pages', async () => {
  const { picker, listings, get } = aPicker()
  const shared = picker.show('shared', [])
  listings[1]?.resolve({ items: [aFolder('hers')], next_cursor: 'c1' })
  await shared
  listings[0]?.resolve({ items: [aFolder('mine')] })
  const more = picker.loadMore()
  listings[2]?.resolve({ items: [aFolder('his')] })
  await more
  expect(get.mock.lastCall?.[1]).toMatchObject({ params: { scope: 'shared', before: 'c1' } })
  expect(picker.state).toMatchObject({ folders: [{ id: 'hers' }, { id: 'his' }], nextCursor: null, loading: false })
})

test.each([
  ['owned', [], false],
  ['shared', [], true],
  ['shared', [aFolder('a', 'write'), aFolder('b')], true],
  ['shared', [aFolder('a'), aFolder('b', 'write')], false],
] as const)('whether a place in %s is read-only is told by its own folder (%#)', (scope, ancestors, isReadOnly) => {
  const { picker } = aPicker()
  void picker.show(scope, [...ancestors])
  expect(picker.isReadOnly).toBe(isReadOnly)
})
