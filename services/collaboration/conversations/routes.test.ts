/*
 * Exercises the conversation and group routes as signed-in users, each test on a messenger of its
 * own from aMessenger. Setup mostly goes straight through the messenger helper, while what is
 * being tested goes through HTTP calls: call returns the reply's body, and outcome gives the
 * status and code as one string. The tests cover lost access, refreshing from a watermark,
 * searching, private preferences and group ownership.
 */
import { expect, test } from 'vitest'
import { sampleFiles } from '../../../tests/support/services/messenger.ts'
import { aMessenger, featuresOf, fieldOf, formWith, pathOf, textFor } from '../messenger.fixture.ts'

// Both ways of losing access must end in the same refusals, but the changes differ: ending a
// friendship also updates the friendship, while a removed group member hears only of the
// permission. The update for the remaining members must not reach Bob.
test.each([
  ['a former friend', 'direct', ['direct removed', 'friendship updated']],
  ['a former member', 'group', ['group permission']],
] as const)('%s is told so, and gets 403 for everything', async (_, kind, told) => {
  const made = await aMessenger()
  const { messenger, ann, bob, [kind]: conversation } = made
  const path = pathOf(conversation)
  const features = featuresOf(conversation)
  const file = sampleFiles.gelPicture('胶.png', 1, [40, 30])
  // One file comes from each side, so Bob's access must end for what he sent himself as well as
  // for what he received.
  const id = messenger.send(conversation, bob, file)
  messenger.send(conversation, ann, [file])
  const paths = (await bob.call(`GET ${features}/files`)).items.flatMap(
    ({ actions }: { actions: Record<string, string> }) => [
      actions.content_path,
      actions.preview_path,
      actions.download_path,
    ],
  )
  const leases = async () => fieldOf('allowed', await bob.call('POST /media-leases', { paths }))
  // Two files with three paths each make six leases.
  expect(await leases()).toEqual(Array(6).fill(true))

  // Watching starts after the messages are sent, so that only the loss of access is recorded.
  const changes = await bob.watch()
  if (kind === 'group') messenger.removeFrom(conversation, ann, bob)
  else await ann.call(`DELETE /friends/${messenger.befriend(ann, bob)}`)
  expect(await changes()).toEqual(told)

  const reads = [
    'pin',
    'preferences',
    'search?q=胶',
    'files',
    'message-pins',
    'search-authors',
    `metadata?message_ids=${id}`,
  ]
  // These addresses are added in the group case only.
  const ofGroup = [path, `${features}/members`, `/research-messages/${id}/comments`]
  const addresses = [
    ...paths,
    `${path}/messages`,
    `${features}/messages/${id}/context`,
    ...reads.map(read => `${features}/${read}`),
  ]
  const outcomes = await Promise.all([
    ...[...addresses, ...(kind === 'group' ? ofGroup : [])].map(address => bob.outcome(`GET ${address}`)),
    bob.outcome(`POST ${path}/messages`, textFor(conversation, '还在吗')),
    bob.outcome(`POST ${path}/files`, formWith(file)),
    bob.outcome(`POST ${path}/read-cursor`, { message_id: id }),
    bob.outcome(`POST ${features}/messages/${id}/recall`, {}),
  ])
  // The set folds all outcomes into one, so a single route that answers differently, even with a
  // 404, fails the test.
  expect(new Set(outcomes)).toEqual(new Set(['403 CONVERSATION_FORBIDDEN']))
  // Asking for leases is not refused as a whole; each path is answered with false instead.
  expect(await leases()).toEqual(Array(6).fill(false))
  expect((await bob.call('GET /unread-summary')).message_unread_total).toBe(0)
})

test('a refresh from the watermark finds new messages, read marks, remarks and recalls, and nothing else', async () => {
  const { services, messenger, ann, bob, eve, direct } = await aMessenger()
  // A second conversation in which nothing happens. It appears in the first refresh and must stay
  // out of the later ones.
  messenger.direct(ann, eve)
  let watermark = '2000-01-01T00:00:00Z'
  async function refresh() {
    // The clock moves before each refresh, which sets the change just made apart in time from the
    // next watermark.
    services.advanceClock(2)
    const page = await ann.call(`GET /direct-conversations?updated_after=${watermark}`)
    watermark = page.watermark
    return page.items
  }
  expect(await refresh()).toHaveLength(2)
  const message_id = messenger.send(direct, bob, '你好')
  expect(await refresh()).toMatchObject([{ unread_count: 1, last_message: { body: '你好' } }])
  await ann.call(`POST ${pathOf(direct)}/read-cursor`, { message_id })
  expect(await refresh()).toMatchObject([{ unread_count: 0 }])
  await ann.call(`PATCH ${featuresOf(direct)}/preferences`, { field: 'remark', value: '老鲍', expected_revision: 0 })
  expect(await refresh()).toMatchObject([{ remark: '老鲍' }])
  messenger.recall(direct, bob, message_id)
  expect(await refresh()).toMatchObject([{ last_message: { recalled: true, body: null } }])
  // With no change since the last watermark, nothing may be repeated.
  expect(await refresh()).toEqual([])
  // The remark makes Bob findable among the friends, but his display name stays his own.
  expect(fieldOf('display_name', await ann.call('GET /friends?query=鲍'))).toEqual(['Bob'])
})

test('a search finds a conversation by its name, or by a message that still stands', async () => {
  const { messenger, ann, bob, eve, direct, group } = await aMessenger()
  messenger.direct(ann, eve)
  const id = messenger.send(direct, bob, '抗体 anti-CD45 用完了')
  messenger.send(group, bob, '周四组会')
  const find = async (text: string) => [
    ...fieldOf('thread_id', await ann.call(`GET /direct-conversations?query=${text}`)),
    ...fieldOf('group_id', await ann.call(`GET /research-groups?query=${text}`)),
  ]
  // The name is matched without regard to case, as is the message text in the next search.
  expect(await find('bob')).toEqual([direct.id])
  expect(await find('cd45')).toEqual([direct.id])
  expect(await find('组')).toEqual([group.id])
  messenger.recall(direct, bob, id)
  // The text was the only match for this search, so recalling the message must remove the
  // conversation from the results.
  expect(await find('cd45')).toEqual([])
})

// The list is ordered by latest activity, so a message sent between two pages lifts its
// conversation above the cursor, where the second page can't show it. The watermark that comes
// with the last page must therefore not be later than that message, or the conversation would be
// missed for good.
test('a conversation that moves up while the pages are read is found by the next refresh', async () => {
  const { services, messenger, ann, bob, eve, direct } = await aMessenger()
  const withEve = messenger.direct(ann, eve)
  services.advanceClock(2)
  const first = await ann.call('GET /direct-conversations?page_size=1')
  expect(first).toMatchObject({ items: [{ thread_id: withEve.id }], has_more: true })
  messenger.send(direct, bob, '你好')
  services.advanceClock(2)
  const { watermark } = await ann.call(`GET /direct-conversations?page_size=1&cursor=${first.next_cursor}`)
  expect(fieldOf('thread_id', await ann.call(`GET /direct-conversations?updated_after=${watermark}`))).toEqual([
    direct.id,
  ])
})

test('pin, muting and remark each have a revision, and are nobody else’s business', async () => {
  const { messenger, ann, bob, group } = await aMessenger()
  // Made after the other group, so it would not come second in the list without the pin.
  const later = messenger.group('另一个', ann)
  const features = featuresOf(group)
  const changes = await bob.watch()
  const mute = { field: 'muted', value: true, expected_revision: 0 }
  await ann.call(`PUT ${features}/pin`, { pinned: true, expected_revision: 0 })
  expect(await ann.call(`PATCH ${features}/preferences`, mute)).toMatchObject({
    muted: true,
    revision: 1,
    remark_revision: 0,
  })
  // The same request again still expects revision 0, but muting is at 1 by now.
  expect(await ann.outcome(`PATCH ${features}/preferences`, mute)).toBe('409 REVISION_CONFLICT')
  expect(fieldOf('group_id', await ann.call('GET /research-groups'))).toEqual([group.id, later.id])
  const pins = `GET /conversation-features/pins?kind=group&conversation_ids=${group.id}&conversation_ids=${later.id}`
  expect(fieldOf('pinned', await bob.call(pins))).toEqual([false])
  // Bob is in the same group, and neither the pin nor the muting may reach him as a change.
  expect(await changes()).toEqual([])
})

test('a group is made once, of friends; only its owner adds and removes, and must hand it over to leave', async () => {
  const { services, messenger, ann, bob, eve } = await aMessenger()
  const withBob = messenger.befriend(ann, bob)
  const bobWithEve = messenger.befriend(bob, eve)
  // The last element depends only on the ids, so both successful calls below carry the same key
  // and must yield one group.
  const create = (ids: string[]) =>
    ['POST /research-groups', { name: '新群', member_friendship_ids: ids }, ids.join('')] as const
  // The second friendship is between Bob and Eve, so Ann can't use it, and the valid first one
  // doesn't save the request.
  expect(await ann.outcome(...create([withBob, bobWithEve]))).toBe('403 FRIENDSHIP_REQUIRED')
  await ann.call(...create([withBob]))
  const { group_id, members } = await ann.call(...create([withBob]))
  expect(services.effects('group.created')).toHaveLength(2)

  const path = `/research-groups/${group_id}`
  expect(await bob.outcome(`POST ${path}/members`, { friendship_id: bobWithEve })).toBe('403 OWNER_REQUIRED')
  // The owner is listed first, so this is Bob trying to remove Ann.
  expect(await bob.outcome(`DELETE ${path}/members/${members[0].membership_id}`)).toBe('403 OWNER_REQUIRED')
  expect(await bob.outcome(`POST ${path}/transfer-owner`, { principal_id: bob.principalId })).toBe('403 OWNER_REQUIRED')
  expect(await ann.outcome(`POST ${path}/transfer-owner`, { principal_id: eve.principalId })).toBe(
    '404 MEMBER_NOT_FOUND',
  )
  expect(await ann.outcome(`POST ${path}/leave`)).toBe('409 OWNER_CANNOT_LEAVE')

  // Written before Eve joins: she must see it as the last message, yet have nothing unread.
  messenger.send({ kind: 'group', id: group_id }, ann, '之前的话')
  await ann.call(`POST ${path}/transfer-owner`, { principal_id: bob.principalId })
  await bob.call(`POST ${path}/members`, { friendship_id: bobWithEve })
  // Eve is a member by now, so her own joining is not among the changes, only Ann's leaving.
  const changes = await eve.watch()
  await ann.call(`POST ${path}/leave`)
  expect(await changes()).toEqual(['group updated'])
  expect(await eve.call(`GET ${path}`)).toMatchObject({
    unread_count: 0,
    last_message: { body: '之前的话' },
    members: [{ display_name: 'Bob', role: 'owner' }, { display_name: '伊芙' }],
  })
  expect(fieldOf('display_name', await eve.call(`GET /conversation-features/group/${group_id}/members?q=bo`))).toEqual([
    'Bob',
  ])
})
