/*
 * Follows one reader's avatar watch through a full round: first answer, refusal of a stranger,
 * then a held request that a friend's new avatar ends.
 */
import { expect, test } from 'vitest'
import { base } from '../addresses.ts'
import { aMessenger } from '../messenger.fixture.ts'

test('avatar changes list what the reader does not know, hold otherwise, and hide strangers', async () => {
  const { services, ann: me, bob: friend, eve: stranger } = await aMessenger()
  services.office.avatars.choose(friend.id, 'lab-v1-01')
  const friendPath = (await me.call('GET /direct-conversations')).items[0].peer_avatar_path
  const strangerPath = `${base}/principals/${stranger.principalId}/avatar`
  const watch = async (items: object[]) => (await me.call('POST /avatar-changes', { items, wait_seconds: 20 })).changes

  // An empty revision equals none that the server gives, so all three are listed without waiting.
  const known = await watch(['/api/auth/avatar', friendPath, strangerPath].map(path => ({ path, known_revision: '' })))
  expect(known).toMatchObject([
    { owner: me.principalId, available: true },
    { owner: friend.principalId, available: true },
    { owner: stranger.principalId, available: false, revision: 'denied' },
  ])
  expect(await me.outcome(`GET ${strangerPath}`)).toBe('404 AVATAR_DENIED')
  expect((await me.request(`GET ${friendPath}&v=${known[1].revision}&size=96`)).status).toBe(200)

  // Sends the revisions back, `denied` included, so nothing differs and the request is held.
  const held = watch(known.map(({ path, revision }: Record<string, string>) => ({ path, known_revision: revision })))
  // Waits until the second watch has arrived; otherwise the new avatar might come before it, and
  // no holding would be tested.
  await expect.poll(() => services.requests(/avatar-changes/)).toHaveLength(2)
  services.office.avatars.choose(friend.id, 'lab-v1-02')
  expect(await held).toMatchObject([{ path: friendPath }])
})
