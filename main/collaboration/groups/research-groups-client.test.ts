/*
 * Tests the research groups client in two settings. One starts test services and signs an account
 * in, so that lost answers and the effects on the service can be observed. The other replaces the
 * request function, so that a test picks the reply or acts in the middle of a request. Both keep
 * drafts in a temporary folder with a sealer whose output the tests can produce themselves, which
 * lets them plant files and compare the folder afterwards.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MiB } from '../../../lib/pure/sizes.ts'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { TestMessenger } from '../../../tests/support/services/messenger.ts'
import { faults, startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { anAccount as aRealAccount } from '../../account/account.fixture.ts'
import { anAccount } from '../account.fixture.ts'
import { base64Sealer as sealer } from '../sealer.fixture.ts'
import { ResearchGroupsClient } from './research-groups-client.ts'

/**
 * `idOf('group', 1)` is `group_`, 31 zeros and a 1. Decimal digits are hex digits too, so these
 * ids pass the pattern.
 */
const idOf = (prefix: string, number = 0) => `${prefix}_${String(number).padStart(32, '0')}`
const create = { kind: 'create', id: 'new' }
const group = { kind: 'group', id: idOf('group') }

async function onTheServices() {
  const services = await startServices()
  const made = aRealAccount({ service: { environment: 'develop', origin: services.origin }, network: undefined })
  await made.signInDesk.login({ phone: services.trial.phone, password: services.trial.password })
  const folder = await temporaryFolder()
  // Each call makes a new client over the same account and folder. A second call thus plays a
  // restart, where only the file carries anything over.
  const start = () =>
    new ResearchGroupsClient({ account: made.account, requests: made.collaborationRequests, folder, sealer })
  const friendshipId = new TestMessenger(services).befriend(services.trial, services.addAccount())
  return { services, start, friendshipId }
}

/**
 * The account is returned so that a test can switch it while the client is using it. The default
 * reply serves tests that never get as far as a request.
 */
async function aClient(collaborationRequest: () => Promise<unknown> = async () => ({})) {
  const account = Object.assign(anAccount(), { requireSession: async () => {} })
  const folder = await temporaryFolder()
  const client = new ResearchGroupsClient({ account, requests: { collaborationRequest }, folder, sealer })
  return { account, folder, client }
}

async function write(client: ResearchGroupsClient, target: object, body: string, memberIds?: string[]) {
  // The key must come from the answer to this save, as saving replaces the one before. The id
  // returned by `write` can then be the target of the next write.
  const { key } = await client.draft({ target, save: { body, memberIds } })
  return (await client.send({ target, key })).id
}

test('a group is created, written to and commented on, and all of it reads back', async () => {
  const { start, friendshipId } = await onTheServices()
  const client = start()
  expect(await client.query({ kind: 'bootstrap' })).toMatchObject({ groupsEnabled: true })
  expect(await client.query({ kind: 'candidates' })).toMatchObject({ items: [{ id: friendshipId }] })

  const id = await write(client, create, '肝脏代谢组', [friendshipId])
  // This is the longest body allowed: the character counts as one, so 4000 of them just fit.
  const messageId = await write(client, { kind: 'group', id }, '字'.repeat(4000))
  await write(client, { kind: 'comment', id: messageId }, '同意')

  const items = [{ id, name: '肝脏代谢组', role: 'owner', unread: 0 }]
  expect(await client.query({ kind: 'groups' })).toEqual({ items, hasMore: false, cursor: null })
  // One friend was invited, and the creator is counted as well.
  expect(await client.query({ kind: 'detail', id })).toMatchObject({ memberCount: 2, membersTruncated: false })
  expect(await client.query({ kind: 'messages', id })).toMatchObject({ items: [{ id: messageId, kind: 'text' }] })
  expect(await client.query({ kind: 'comments', id: messageId })).toMatchObject({ items: [{ body: '同意' }] })
})

test('after a lost reply and a restart the draft cannot be edited, and its repeat makes no second group', async () => {
  const { services, start, friendshipId } = await onTheServices()
  services.faults.next('POST /api/v1/collaboration/research-groups', faults.loseAnswer())
  await expect(write(start(), create, '肝脏代谢组', [friendshipId])).rejects.toThrow()

  const client = start()
  const { key, pending } = await client.draft({ target: create })
  // The new client can know this only from the file, where the mark was written before the request
  // went out.
  expect(pending).toBe(true)
  await expect(client.draft({ target: create, save: { body: 'x' } })).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
  const { draft } = await client.send({ target: create, key })

  expect(draft.body).toBe('')
  expect(draft.pending).toBe(false)
  // Both posts carried the same key, and the service made one group of them.
  expect(services.effects('group.created').length).toBe(1)
  // The confirmed draft was replaced by an empty one with another key, so the old key finds
  // nothing to send.
  await expect(client.send({ target: create, key })).rejects.toMatchObject({ code: 'DRAFT_CHANGED' })
})

/**
 * `next_cursor` is left out on purpose: each case must add it, or show what its absence does.
 */
const page = (kind: string, more: object) => ({
  schema_version: `virelo.collaboration-${kind}-page/v1`,
  items: [],
  has_more: false,
  ...more,
})
const comment = { comment_id: idOf('comment'), author_principal_id: idOf('principal'), body: '', created_at: '' }

// Each of the first three replies breaks one rule. The last reply is a valid page, so there the
// refusal has to come from the id in the query.
test.for<[string, object, unknown]>([
  ['a page without its cursor field', { kind: 'groups' }, page('research-group', {})],
  ['more without a cursor', { kind: 'groups' }, page('research-group', { has_more: true, next_cursor: '' })],
  [
    'a comment on another message',
    { kind: 'comments', id: idOf('message') },
    page('research-comment', { next_cursor: null, items: [{ ...comment, message_id: idOf('message', 1) }] }),
  ],
  ['an id that is a path', { kind: 'messages', id: '../bootstrap' }, page('research-message', { next_cursor: null })],
])('a query is refused for %s', async ([, query, reply]) => {
  const { client } = await aClient(async () => reply)
  await expect(client.query(query)).rejects.toMatchObject({ code: 'COLLABORATION_CONTRACT' })
})

test('a group without a name is given one', async () => {
  const items = [{ group_id: group.id, name: null, role: 'member', unread_count: 0 }]
  const { client } = await aClient(async () => page('research-group', { items, next_cursor: null }))
  expect(await client.query({ kind: 'groups' })).toMatchObject({ items: [{ name: '未命名研究群' }] })
})

test.for<[object, object, string]>([
  [{ kind: 'group', id: 'new' }, { body: '' }, '无效的协作目标。'],
  [create, { body: 'x'.repeat(121) }, '协作数据格式无法识别，请刷新后重试。'],
  [create, { body: '', memberIds: [idOf('friendship'), idOf('friendship')] }, '请选择有效成员。'],
  [group, { body: '', memberIds: [idOf('friendship')] }, '文本草稿不支持更改成员。'],
])('a draft for %o is refused: case %#', async ([target, save, message]) => {
  const { client } = await aClient()
  await expect(client.draft({ target, save })).rejects.toThrow(message)
})

test('a full, an oversized and a damaged file refuse more, and are not written over', async () => {
  const { client, folder } = await aClient()
  // This makes the file exist and yields a draft of valid shape to fill the full one with.
  const draft = await client.draft({ target: create })
  // None of the 128 names is `create:new`, so the draft asked for below would be the 129th.
  const full = Object.fromEntries(Array.from({ length: 128 }, (_, n) => [`group:${idOf('group', n)}`, draft]))
  // The second file is one byte over the limit and is refused by its size, before anything is
  // decrypted. The third decrypts to a list, which must not be taken for an empty set of drafts.
  const files: [Uint8Array, string][] = [
    [await sealer.encrypt(JSON.stringify(full)), '草稿数量已达上限。'],
    [new Uint8Array(2 * MiB + 1), '草稿存储超出限制。'],
    [await sealer.encrypt('[]'), '协作数据格式无法识别，请刷新后重试。'],
  ]
  for (const [bytes, message] of files) {
    await writeFile(join(folder, 'anna.encrypted'), bytes)
    const before = await folderContents(folder)
    await expect(client.draft({ target: create })).rejects.toThrow(message)
    // Even a plain read of a draft ends in a write, so an unchanged folder shows that the refusal
    // came first.
    expect(await folderContents(folder)).toEqual(before)
  }
})

test('a switch of the account during a send reaches neither its draft nor what waits behind it', async () => {
  const { client, account, folder } = await aClient(async () => {
    // The switch happens while the post is under way, after the pending mark was stored. The reply
    // itself is valid.
    account.switchTo('ben')
    return { message_id: idOf('message') }
  })
  const { key } = await client.draft({ target: group, save: { body: '你好' } })

  // Neither call is awaited, so the second is bound to the first account before the switch and
  // then waits in the queue.
  const late = [client.send({ target: group, key }), client.draft({ target: create, save: { body: 'secret' } })]

  const refused = { reason: { code: 'SESSION_CHANGED' } }
  expect(await Promise.allSettled(late)).toMatchObject([refused, refused])
  // A file for the other account would mean that the waiting draft had been stored under the wrong
  // name.
  expect(Object.keys(await folderContents(folder))).toEqual(['anna.encrypted'])
  account.switchTo('anna')
  // The same key is still there and marked pending, so the first account can repeat the send.
  expect(await client.draft({ target: group })).toMatchObject({ key, pending: true })
})
