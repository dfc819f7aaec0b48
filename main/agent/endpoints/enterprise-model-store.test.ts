import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newId } from '../../../lib/pure/clock.ts'
import { type EndpointAnswer, refusing, startModelEndpoint } from '../../../tests/support/services/model-endpoint.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { EnterpriseModelStore } from './enterprise-model-store.ts'

const plainSealer = {
  encrypt: async (text: string) => Buffer.from(text),
  decrypt: async (bytes: Uint8Array) => Buffer.from(bytes).toString(),
}
const lab = { endpoint: 'https://lab.example/v1', protocol: 'responses', model: 'bio-7b', apiKey: 'secret' }
const aDocument = (...profiles: object[]) => ({ version: 2, revision: 1, defaultId: 'a', profiles })

async function aStore(stored?: object) {
  const path = join(await temporaryFolder(), 'models')
  if (stored) await writeFile(path, JSON.stringify(stored))
  const store = new EnterpriseModelStore({ path, sealer: plainSealer, request: fetch, newId })
  const save = async (fields: object) => store.save({ ...lab, revision: (await store.read()).revision, ...fields })
  return { store, path, save }
}

test('the first profile is the default, until it is removed or another is chosen', async () => {
  const { store, save } = await aStore()
  expect(await store.settings()).toBeNull()
  await save({ endpoint: ' http://LOCALHOST:8000/v1// ', apiKey: undefined })
  await save({})
  const view = await save({ protocol: 'chat-completions' })
  const [local, second, third] = view.profiles.map(({ id }) => id)
  expect(view).toMatchObject({ defaultId: local, endpoint: 'http://localhost:8000/v1', keyConfigured: false })
  expect(JSON.stringify([view, await store.catalog()])).not.toContain('secret')

  expect((await store.change('remove', local, 3)).defaultId).toBe(second)
  await expect(store.settings(local)).rejects.toThrow('所选模型配置已移除')
  await store.change('default', third, 4)
  expect(await store.settings()).toMatchObject({ selectionId: third, apiKey: 'secret', configurationRevision: 5 })
  await store.change('remove', second, 5)
  expect(await store.change('remove', third, 6)).toMatchObject({ defaultId: null, configured: false })
  expect((await store.read()).revision).toBe(7)
})

test.each([
  [{ revision: -1 }, '格式无效'],
  [{ revision: 0 }, '已在另一窗口更新'],
  [{ id: 'gone' }, '此模型配置已移除'],
  [{ endpoint: 7 }, '有效的模型 API 基址'],
  [{ endpoint: 'lab.example/v1' }, '完整的模型 API 基址'],
  [{ endpoint: 'http://localhost.example/v1' }, '需要使用 HTTPS'],
  [{ endpoint: 'https://me:key@lab.example/v1' }, '不能包含账号'],
  [{ endpoint: 'https://lab.example/v1?' }, '不能包含账号'],
  [{ endpoint: 'https://lab.example/v1/chat/completions//' }, '不包含 /responses'],
  [{ protocol: 'soap' }, '支持的接口类型'],
  [{ model: 'bio 7b' }, '不要包含空格'],
  [{ apiKey: 'a\r\nHost: b' }, 'API Key 格式无效'],
  [{ id: 'a', endpoint: 'https://other.example/v1', apiKey: undefined }, '端点已更改'],
  [{ endpoint: 'https://LAB.example/v1/' }, '已存在'],
])('%j is refused', async (fields, message) => {
  const { store, save } = await aStore(aDocument({ id: 'a', ...lab }))
  await expect(save(fields)).rejects.toThrow(message)
  expect((await store.read()).revision).toBe(1)
})

test('a full list can be edited, where an absent key is kept and an empty one cleared', async () => {
  const others = Array.from({ length: 63 }, (_, index) => ({ ...lab, id: `p${index}`, model: `m${index}` }))
  const { save } = await aStore(aDocument({ id: 'a', ...lab }, ...others))
  await expect(save({ model: 'one-more' })).rejects.toThrow('最多保存 64 个')
  expect(await save({ id: 'a', model: 'new', apiKey: undefined })).toMatchObject({ model: 'new', keyConfigured: true })
  expect(await save({ id: 'a', endpoint: 'https://b.example', apiKey: '' })).toMatchObject({ keyConfigured: false })
})

test('of two saves from one revision, the second is refused', async () => {
  const { store } = await aStore()
  const saves = await Promise.allSettled(['a', 'b'].map(model => store.save({ ...lab, model, revision: 0 })))
  expect(saves).toMatchObject([{ value: { model: 'a' } }, { reason: { code: 'CONFIG_CHANGED' } }])
})

test('a file of version 1 is one profile, named by its model', async () => {
  const { store } = await aStore({ version: 1, revision: 4, model: 'old', endpoint: lab.endpoint, apiKey: 'k' })
  expect(await store.settings('old')).toMatchObject({ protocol: 'responses', apiKey: 'k', configurationRevision: 4 })
})

test.each([
  ['a later version', { ...aDocument({ id: 'a', ...lab }), version: 3 }],
  ['a repeated id', aDocument({ id: 'a', ...lab }, { id: 'a', ...lab })],
  ['a default that is gone', aDocument({ id: 'b', ...lab })],
  ['an endpoint without TLS', aDocument({ id: 'a', ...lab, endpoint: 'http://lab.example' })],
])('a file with %s is neither used nor saved over', async (_, stored) => {
  const { store, path } = await aStore(stored)
  await expect(store.save({ ...lab, revision: 1 })).rejects.toThrow('原文件已保留')
  expect(await readFile(path, 'utf8')).toBe(JSON.stringify(stored))
})

const replying = (reply: object) => refusing(200, JSON.stringify(reply))
const finished = { object: 'response', output: [], status: 'incomplete', error: null }

test.each<[string, EndpointAnswer, string]>([
  ['a redirect', refusing(307), '暂时无法连接模型'],
  ['403', refusing(403), '模型鉴权失败'],
  ['404', refusing(404), '未找到模型接口'],
  ['500', refusing(500), '暂时无法响应'],
  ['a web page', refusing(200, '<html>'), '返回格式不兼容'],
  ['an error', replying({ ...finished, error: { message: 'no' } }), '返回格式不兼容'],
  ['too much', replying({ ...finished, padding: 'x'.repeat(65_536) }), '返回格式不兼容'],
])('the test of an endpoint that returns %s fails', async (_, answer, message) => {
  const [{ store }, { origin, received }] = await Promise.all([aStore(), startModelEndpoint(answer)])
  await expect(store.test({ ...lab, endpoint: origin, revision: 0 })).rejects.toThrow(message)
  expect(received).toHaveLength(1)
})

test('a test stores nothing, and is void when the profiles change meanwhile', async () => {
  const { store, save } = await aStore()
  const chat = { object: 'chat.completion', choices: [{ message: { role: 'assistant', content: 'OK' } }] }
  const { origin, received } = await startModelEndpoint(replying(chat), async (response, body) => {
    await save({})
    replying(finished)(response, body)
  })
  const input = { ...lab, endpoint: `${origin}/v1`, revision: 0 }

  expect((await store.test({ ...input, protocol: 'chat-completions', apiKey: '' })).profiles).toEqual([])
  await expect(store.test(input)).rejects.toThrow('测试期间配置已更新')
  expect(received).toMatchObject([
    { url: '/v1/chat/completions', authorization: undefined },
    { url: '/v1/responses', authorization: 'Bearer secret', body: { model: 'bio-7b', store: false } },
  ])
})
