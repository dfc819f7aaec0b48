/*
 * Runs AvatarSync against started test services with a signed-in account, and counts the requests
 * these receive to tell a download from a cached picture. Tests that need a race hold a request,
 * change something while it is under way, and then release it. The sync is closed when its test
 * ends, though a read after an earlier close starts anew on the same folder.
 */
import { expect, onTestFinished, test } from 'vitest'
import { type AvatarsChangedEvent, ownAvatarPath } from '../../../common/collaboration/index.ts'
import { systemClock } from '../../../lib/pure/clock.ts'
import { faults, startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { anAccount } from '../../account/account.fixture.ts'
import { base64Sealer as sealer } from '../sealer.fixture.ts'
import { AvatarSync } from './avatar-sync.ts'

const downloads = /GET .*\/avatar\b/
const patiently = { timeout: 15_000 }

async function anAvatarSync(clock = systemClock) {
  const services = await startServices()
  const made = anAccount({ service: { environment: 'develop', origin: services.origin }, network: undefined })
  const { account, businessRequests: requests, noticeRequests: feed, signInDesk } = made
  const signIn = ({ phone, password } = services.trial) => signInDesk.login({ phone, password })
  await signIn()
  const folder = await temporaryFolder()
  const sync = new AvatarSync({ folder, namespace: 'test', account, requests, feed, sealer, clock })
  onTestFinished(() => sync.close())
  // The revision is taken at each call, so reads follow the account after a new sign-in.
  const read = (path = ownAvatarPath) => sync.read({ path, revision: account.generation })
  const choose = (avatarId: string) => services.office.avatars.choose(services.trial.id, avatarId)
  return { services, account, sync, read, choose, signIn }
}

test('a picture is downloaded once for each version, however it is reached, and also across a restart', async () => {
  const { services, sync, read, choose } = await anAvatarSync()
  const asPrincipal = `/v1/collaboration/principals/${services.trial.principalId}/avatar`
  // Two of the reads use the own path and one the principal's address. Owner and revision are the
  // same, so all three come to one cache key.
  const [first, ...others] = await Promise.all([read(), read(), read(asPrincipal)])
  await sync.close()
  expect(first).toMatchObject({ status: 200, contentType: expect.stringMatching(/^image\//) })
  // The last read comes after the close, so it has to open the stored cache; the count below shows
  // that it downloaded nothing.
  expect([...others, await read()].map(({ bytes }) => Buffer.compare(bytes, first.bytes))).toEqual([0, 0, 0])
  expect(services.requests(downloads)).toHaveLength(1)

  choose('lab-v1-20')
  // Nothing is subscribed, so no poll would notice the choice. A lease that still runs would keep
  // vouching for the old picture.
  sync.invalidateSelf()
  expect(Buffer.compare((await read()).bytes, first.bytes)).not.toBe(0)
  expect(services.requests(downloads)).toHaveLength(2)
})

test('a stranger’s picture is refused without a download', async () => {
  const { services, read } = await anAvatarSync()
  const { status, bytes } = await read(`/v1/collaboration/principals/${services.addAccount().principalId}/avatar`)
  // noPicture builds this reply from the revision denied.
  expect(status).toBe(404)
  expect(JSON.parse(Buffer.from(bytes).toString())).toEqual({ detail: { code: 'AVATAR_DENIED' } })
  expect(services.requests(downloads)).toEqual([])
})

test('a change elsewhere is pushed, and fails the read that was still downloading the old picture', async () => {
  const { services, account, sync, read, choose } = await anAvatarSync()
  const revision = account.generation
  const changes: AvatarsChangedEvent[] = []
  sync.events.on('change', change => changes.push(change))
  sync.subscribe({ id: 'rail', path: '/auth/avatar', revision, active: true }, 1)
  const download = services.hold(downloads)
  const overtaken = read().catch(error => error.code)
  await download.arrived

  choose('lab-v1-20')
  // One event comes when the path first gets a version, the other when the choice replaces it. The
  // subscription said /auth/avatar, and the events name the normalized path.
  await expect.poll(() => changes, patiently).toEqual(Array(2).fill({ revision, paths: [ownAvatarPath] }))
  download.release()
  expect(await overtaken).toBe('AVATAR_VERSION_CHANGED')
  expect((await read()).status).toBe(200)
})

test('a service without the feed is asked for the picture each time', async () => {
  const { services, read } = await anAvatarSync()
  services.faults.always(/avatar-changes/, faults.answerWith(404))
  expect((await read()).status).toBe(200)
  expect((await read()).status).toBe(200)
  // The first 404 pauses the feed for five minutes, so the second read doesn't ask it.
  expect(services.requests(/avatar-changes/).length).toBe(1)
  expect(services.requests(downloads).length).toBe(2)
})

test('a clock that is set back doesn’t put off the next try of the feed', async () => {
  let now = Date.now()
  const { services, read } = await anAvatarSync({ now: () => now })
  services.faults.next(/avatar-changes/, faults.answerWith(404))
  await read()
  // A day back, against a pause of five minutes: compared only with a stored end, the pause would
  // now last a day longer.
  now -= 86_400_000
  await read()
  expect(services.requests(/avatar-changes/)).toHaveLength(2)
})

test('nothing of one account reaches the next', async () => {
  const { services, account, sync, read, choose, signIn } = await anAvatarSync()
  choose('lab-v1-20')
  const { bytes: firstPicture } = await read()
  const oldRevision = account.generation
  // Expires the version, so that the next read has to ask and can be held at its question.
  sync.invalidateSelf()
  const question = services.hold(/avatar-changes/)
  const late = read().catch(error => error.code)
  await question.arrived

  const other = services.addAccount()
  services.office.avatars.choose(other.id, 'lab-v1-30')
  await account.logout()
  await signIn(other)
  question.release()
  expect(await late).toBe('SESSION_CHANGED')
  await expect(sync.read({ path: ownAvatarPath, revision: oldRevision })).rejects.toThrow('账户已变更。')
  expect(Buffer.compare((await read()).bytes, firstPicture)).not.toBe(0)
})
