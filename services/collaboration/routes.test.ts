/*
 * Checks the messenger's routes against started services, for an account that shares a direct
 * conversation with a friend and none with a stranger. The tests change state directly through the
 * office's objects and then read the outcome over HTTP. They cover unread counts, the change feed,
 * paging of conversations and avatar changes, including a request that is held open until
 * something happens.
 */
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'

const base = '/api/v1/collaboration'

async function twoFriendsAndAStranger() {
  const services = await startServices()
  const [me, friend, stranger] = [services.addAccount(), services.addAccount(), services.addAccount()]
  const { conversations } = services.office
  const talk = conversations.openDirect(me.id, friend.id)
  // `ask` gives the raw response, so refusals and other readers can be tested; `read` unwraps the
  // body and reads as `me`.
  const ask = (path: string, reader = me) =>
    services.request(`GET ${base}${path}`, { token: services.tokenFor(reader) })
  const read = async (path: string) => (await answerOf(ask(path))).body
  return { services, conversations, me, friend, stranger, talk, ask, read }
}

test('unread are the messages of others that were neither read nor recalled', async () => {
  const { conversations, me, friend, talk, read } = await twoFriendsAndAStranger()
  const unread = async () => (await read('/unread-summary')).message_unread_total
  // Of the four messages sent here, the reader's own and the recalled one do not count, which
  // leaves 2. Marking the direct conversation read removes one more, and the group's message
  // remains.
  conversations.send(talk, me.id, 'mine')
  conversations.send(talk, friend.id, 'direct')
  conversations.send(conversations.openGroup([me.id, friend.id]), friend.id, 'in a group')
  conversations.recall(talk, conversations.send(talk, friend.id, 'oops'))
  expect(await unread()).toBe(2)
  conversations.markRead(talk, me.id)
  expect(await unread()).toBe(1)
})

test('a message leads from the change feed to its context, which only members may read', async () => {
  const { conversations, me, friend, stranger, talk, ask, read } = await twoFriendsAndAStranger()
  // The cursor is taken before anything is sent, so the later read starts at the two changes that
  // this test makes.
  const { next_cursor } = await read('/changes?wait_seconds=0')
  conversations.send(talk, friend.id, '你好')
  conversations.setMuted(talk, me.id, true)
  // Taking the items apart relies on their order: the message was sent first and the muting came
  // second.
  const [change, preference] = (await read(`/changes?wait_seconds=0&cursor=${next_cursor}`)).items
  const features = `/conversation-features/${change.entity_type}/${change.entity_id}`
  const context = `${features}/messages/${change.message_id}/context`

  expect([change.change_kind, preference.change_kind]).toEqual(['updated', 'preference'])
  expect(await read(`${features}/preferences`)).toEqual({ muted: true })
  expect((await read(context)).items).toMatchObject([{ sender_principal_id: friend.principalId, recalled: false }])
  expect((await read('/bootstrap')).principal.id).toBe(me.principalId)
  // A stranger is told that the conversation does not exist, not that it is forbidden.
  expect(await outcomeOf(ask(context, stranger))).toBe('404 CONVERSATION_NOT_FOUND')
  expect(await outcomeOf(ask(`${features}/preferences`, stranger))).toBe('404 CONVERSATION_NOT_FOUND')
})

test('direct conversations come in pages, and from a time on', async () => {
  const { conversations, me, friend, stranger, read } = await twoFriendsAndAStranger()
  // The group must not appear below, where the two direct conversations fill exactly two pages of
  // one.
  conversations.openGroup([me.id, friend.id])
  const later = conversations.openDirect(me.id, stranger.id)
  // A date in 2100 puts this conversation after the one opened at the present time, and one day
  // past the `updated_after` bound used at the end.
  conversations.send(later, stranger.id, '你好', Date.parse('2100-01-02T00:00:00Z'))

  const first = await read('/direct-conversations?page_size=1')
  expect(first).toMatchObject({ items: [{ peer_principal_id: friend.principalId }], has_more: true })
  const onlyLater = { items: [{ thread_id: later.id }], has_more: false, next_cursor: null }
  expect(await read(`/direct-conversations?page_size=1&cursor=${first.next_cursor}`)).toMatchObject(onlyLater)
  expect(await read('/direct-conversations?updated_after=2100-01-01T00:00:00.000Z')).toMatchObject(onlyLater)
})

test('avatar changes list what the reader does not know, hold otherwise, and hide strangers', async () => {
  const { services, me, friend, stranger, ask, read } = await twoFriendsAndAStranger()
  services.office.avatars.choose(friend.id, 'lab-v1-01')
  const friendPath = (await read('/direct-conversations')).items[0].peer_avatar_path
  const strangerPath = `${base}/principals/${stranger.principalId}/avatar`
  const watch = async (items: object[]) => {
    const options = { token: services.tokenFor(me), body: { items, wait_seconds: 20 } }
    return (await answerOf(services.request(`POST ${base}/avatar-changes`, options))).body.changes
  }

  // The stranger's avatar is reported as denied rather than left out, so the client gets an entry
  // for each path it asked about.
  const known = await watch(['/api/auth/avatar', friendPath, strangerPath].map(path => ({ path, known_revision: '' })))
  expect(known).toMatchObject([
    { owner: me.principalId, available: true },
    { owner: friend.principalId, available: true },
    { owner: stranger.principalId, available: false, revision: 'denied' },
  ])
  expect(await outcomeOf(ask(strangerPath.slice(base.length)))).toBe('404 AVATAR_DENIED')
  // `ask` puts the base in front again, so it is sliced off first. The friend's path already has a
  // query, which is why more parameters join with `&`.
  expect((await ask(`${friendPath.slice(base.length)}&v=${known[1].revision}&size=96`)).status).toBe(200)

  // This is deliberately not awaited: the revisions are current, so the request stays open while
  // the test goes on.
  const held = watch(known.map(({ path, revision }: Record<string, string>) => ({ path, known_revision: revision })))
  // Waiting until the second request has been logged makes sure that it arrives before the avatar
  // changes. Otherwise the new avatar could be there already, and nothing would have been held.
  await expect.poll(() => services.requests(/avatar-changes/)).toHaveLength(2)
  services.office.avatars.choose(friend.id, 'lab-v1-02')
  expect(await held).toMatchObject([{ path: friendPath }])
})
