/*
 * Checks how PermissionsStore sends changes: one key for one change, a lock after a conflict, and
 * no sending without a usable revision or user ID. Reading and sending are mocked, so the calls of
 * changeGrant can be inspected.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DesktopRequestClient } from '../../base/index.ts'
import { DriveApi } from '../nodes/drive-api.ts'
import { aRefusal } from '../page/drive-page.fixture.ts'
import { acceptsChanges, PermissionsStore } from './permissions-store.ts'

/**
 * Returns a store that has read its list and holds the user ID 7, as typing '7x' drops the letter.
 */
async function aDialog(list: object = { acl_revision: 3 }) {
  const read = vi.spyOn(DesktopRequestClient, 'get').mockResolvedValue(list as never)
  onTestFinished(() => read.mockRestore())
  const api = new DriveApi(1)
  const send = vi.spyOn(api, 'changeGrant').mockResolvedValue()
  const store = new PermissionsStore({ api, nodeId: 'F', onSaved: () => {} })
  await store.load()
  store.typeUserId('7x')
  return { store, send }
}

test('a change keeps its key when it is sent again, and a double click sends it once', async () => {
  const { store, send } = await aDialog()
  send.mockRejectedValue(new Error('网络不可用。'))
  await Promise.all([store.grant(), store.grant()])
  await store.grant()
  store.choosePermission('write')
  await store.grant()
  // Three calls are expected. A key is replaced by the place where it first occurs: the retry
  // shares the first call's key, and the changed permission gets a new one, hence 0, 0, 2.
  const keys = send.mock.calls.map(([, , , key]) => key)
  expect(keys.map(key => keys.indexOf(key))).toEqual([0, 0, 2])
})

test('after a conflict the input stays, and nothing is sent until the list has been read again', async () => {
  const { store, send } = await aDialog({ acl_revision: 3, items: [{ user_id: 7, status: 'revoked' }] })
  send.mockRejectedValueOnce(aRefusal('CLOUD_ACL_REVISION_CONFLICT'))
  await store.grant()
  await store.grant()
  expect(send.mock.calls.length).toBe(1)
  expect(store.state.error).toEqual(expect.stringContaining('权限已被其他设备更新'))
  await store.load()
  await store.grant()
  // The revoked entry of user 7 still counts as existing, hence PATCH and not POST. The slice
  // leaves out the node and the key.
  expect(send.mock.calls[1]?.slice(1, 3)).toEqual([{ method: 'PATCH', userId: 7, permission: 'read' }, 3])
})

// Such a revision makes the reading fail, so the store is left without one.
test.each([0, '3', undefined])('a list with the revision %j can’t be changed', async acl_revision => {
  const { store } = await aDialog({ acl_revision })
  expect(acceptsChanges(store.state)).toBe(false)
  expect(store.state.error).toBe('当前服务不支持权限版本，请升级后重试。')
})

// Twenty nines are beyond what a number holds exactly.
test.each(['', '0', '9'.repeat(20)])('%j is no user', async text => {
  const { store, send } = await aDialog()
  store.typeUserId(text)
  await store.grant()
  expect(send.mock.calls).toEqual([])
  expect(store.state.error).toBe('请输入有效的用户 ID。')
})
