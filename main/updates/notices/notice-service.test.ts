/*
 * Tests the notice service against simulated services whose requests can be dropped, held or
 * answered wrongly, with a clock that can be moved. Instances made by one reader share the cache
 * and the id on disk, so a second instance shows what outlasts a restart. The normalizers and the
 * delivery loop are also tested directly, the loop with timers that the test advances itself.
 */
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { Fence } from '../../../common/fence.ts'
import { faults } from '../../../tests/support/services.ts'
import { failureOf, ownTheClock } from '../../account/account.fixture.ts'
import { aReporter, hourMs } from '../reporting.fixture.ts'
import { NoticeDeliveryLoop } from './delivery-loop.ts'
import { normalizeAnnouncements, normalizeReleasePolicy } from './notice-records.ts'
import { NoticeService } from './notice-service.ts'

const policyPath = '/api/v1/client/release-policy'
const anyReceipt = /announcements\/\d+\/events$/
/**
 * Leaves room for the loop's first retries, which come after about 2.5 s and 5 s.
 */
const patience = { timeout: 15_000 }

async function aNoticeReader() {
  const reporter = await aReporter()
  const { folder, services } = reporter
  /** A second one plays a restart. */
  function start(version = '0.1.0'): NoticeService {
    // The paths are the same for each instance, and that is how a later one finds what an earlier
    // one has saved.
    const notices = new NoticeService({
      ...reporter.ground,
      cachePath: join(folder, 'cache'),
      installationIdPath: join(folder, 'id'),
      client: { version, platform: 'linux', architecture: 'x64', locale: 'zh-CN' },
      readChannel: () => 'stable',
      development: false,
    })
    // Also closes the loop and waits for the cache when the test fails.
    onTestFinished(() => notices.close())
    return notices
  }
  // Returns a receipt for the new announcement that can go straight to `record`.
  const publish = (title: string) => {
    const announcementId = services.office.announcements.publish({ title, presentation: 'banner' })
    return { announcementId, revision: 1, eventType: 'dismissed' }
  }
  // Counts what the service has stored, not what was sent, so a repeated request that it
  // recognizes doesn't show.
  const receipts = () => services.effects('announcement-receipt.stored')
  return { ...reporter, start, publish, receipts }
}

test('what is published arrives by itself, and so does a block', async () => {
  const { start, publish, services } = await aNoticeReader()
  const notices = start()
  notices.start()
  await expect.poll(() => notices.state.phase, patience).toBe('ready')
  publish('维护通知')
  await expect.poll(() => notices.state.items, patience).toMatchObject([{ title: '维护通知', receipt_state: 'unseen' }])
  // The reader is version 0.1.0, which is below this minimum.
  services.office.releasePolicy.set({ min_supported_version: '0.2.0' })
  await expect.poll(() => notices.state.policy, patience).toMatchObject({ state: 'blocked', update_required: true })
})

test('without the service the cache serves for 72 hours, its items only their account, its block only that version', async () => {
  const { start, publish, services, clock, signIn } = await aNoticeReader()
  publish('维护通知')
  services.office.releasePolicy.set({ min_supported_version: '0.2.0' })
  const first = start()
  await first.refresh()
  // Dropping the policy request is enough: without a policy a refresh shows the cache, even if the
  // announcements could be fetched.
  services.faults.always(policyPath, faults.dropRequest())

  // One hour inside the limit of 72.
  clock.aheadMs = 71 * hourMs
  const cached = { phase: 'ready', offline: true, policy: { state: 'blocked' }, items: [{ title: '维护通知' }] }
  expect(await start().refresh()).toMatchObject(cached)
  expect(await start().getInstallationId()).toBe(await first.getInstallationId())
  // The cached block was judged for 0.1.0, so a start as 0.2.0 takes the default policy instead.
  expect((await start('0.2.0').refresh()).policy.state).toBe('allowed')
  // The policy is kept for the other account, but the items aren't.
  await signIn(services.addAccount())
  expect(await start().refresh()).toMatchObject({ ...cached, items: [] })
  // Age is an absolute difference, so an answer 73 hours in the future is as stale as one 73 hours
  // old. The failed refreshes above haven't renewed its time.
  for (const hours of [73, -73]) {
    clock.aheadMs = hours * hourMs
    expect(await start().refresh()).toMatchObject({ phase: 'error', policy: { state: 'unknown' }, items: [] })
  }
})

test("a policy that doesn't fit its hash blocks nothing", async () => {
  const { start, services } = await aNoticeReader()
  // The hash has the right form but belongs to other content. There is no cache yet, so the
  // message of the failed check itself is shown.
  services.faults.next(
    policyPath,
    faults.answerWith(200, { policy: { state: 'blocked' }, policy_hash: 'a'.repeat(64) }),
  )
  expect(await start().refresh()).toMatchObject({ policy: { state: 'unknown' }, message: '版本策略校验失败。' })
})

test("an answer for the account that has left isn't shown to the next", async () => {
  const { start, publish, services, account } = await aNoticeReader()
  publish('维护通知')
  const notices = start()
  const policy = services.hold(policyPath)
  const refreshed = notices.refresh()
  // Makes sure that the request began under the old account before that account leaves.
  await policy.arrived
  await account.logout()
  policy.release()
  expect((await refreshed).items).toEqual([])
})

describe('a receipt', () => {
  test('whose answer is lost counts once, and outlasts a restart that begins signed out', async () => {
    const { start, publish, services, receipts, account, signIn } = await aNoticeReader()
    const lost = publish('一')
    const unsent = publish('二')
    const first = start()
    await first.refresh()
    // The first receipt is stored though its sender sees a failure, and the next two requests
    // don't arrive, so there is something left to send after the restart.
    services.faults.next(anyReceipt, faults.loseAnswer())
    services.faults.next(anyReceipt, faults.dropRequest(), 2)
    for (const receipt of [lost, unsent, { ...lost, eventType: 'seen' }]) await first.record(receipt)
    // The later `seen` doesn't undo the dismissal of the first announcement.
    expect(first.state.items.map(item => item.receipt_state)).toEqual(['dismissed', 'dismissed'])
    await first.close()

    await account.logout()
    const second = start()
    // This refresh saves a new policy while nobody is signed in, and must not wipe the account's
    // waiting receipts from the cache.
    await second.refresh()
    await signIn()
    await second.accountChanged()
    // Two dismissals and one `seen`. The dismissal whose answer was lost isn't counted twice.
    expect(receipts()).toHaveLength(3)
  })

  test('that is refused for good holds no other back', async () => {
    const { start, publish, services, receipts } = await aNoticeReader()
    const withdrawn = publish('一')
    const sound = publish('二')
    const notices = start()
    // Withdrawn before its receipt is recorded, so the service refuses that receipt however often
    // it is sent.
    services.office.announcements.withdraw(withdrawn.announcementId)
    await notices.record(withdrawn)
    await notices.record(sound)
    await notices.refresh()
    expect(receipts()).toMatchObject([{ detail: { id: sound.announcementId } }])
  })

  test('is never sent under another account, nor when it is malformed', async () => {
    const { start, publish, services, receipts, signIn } = await aNoticeReader()
    const notices = start()
    // Keeps the receipt waiting until the account has changed.
    services.faults.next(anyReceipt, faults.dropRequest())
    const receipt = publish('一')
    await notices.record(receipt)
    await signIn(services.addAccount())
    await notices.accountChanged()
    // A malformed receipt is the caller's mistake and throws, whereas a failed sending above
    // doesn't.
    expect(await failureOf(notices.record({ ...receipt, revision: 0 }))).toBe('INVALID_INPUT 公告标识无效。')
    expect(await failureOf(notices.record({ ...receipt, eventType: 'liked' }))).toBe('INVALID_INPUT 公告事件无效。')
    expect(receipts()).toEqual([])
    // The dismissal was the first account's, so the second still has the announcement unread.
    expect(notices.state.items).toMatchObject([{ receipt_state: 'unseen' }])
  })
})

test('what the service sends is brought into form, or dropped', () => {
  // The first is dropped for its id, the second for its presentation and the third for having no
  // fields. The last is kept: its id becomes a number, its title is cut from 300 to 255 characters
  // and its unknown kind of link is left out.
  const items = [
    { id: 0 },
    { id: 1, presentation: 'toast' },
    null,
    { id: '2', title: '长'.repeat(300), cta: { kind: 'x' } },
  ]
  expect(normalizeAnnouncements(items)).toMatchObject([
    { id: 2, revision: 1, presentation: 'inbox_only', title: '长'.repeat(255), cta: { kind: undefined } },
  ])
  expect(normalizeReleasePolicy({ state: 'blocked', update_required: false }).update_required).toBe(true)
  expect(normalizeReleasePolicy('blocked').state).toBe('unknown')
  expect(normalizeReleasePolicy({ state: 1 }).state).toBe('unknown')
})

// With failures the delays are 2.5, 5, 10, 20 and 30 s, which add up to the times listed; the next
// would be 97.5. Without a long poll a run follows every 30 s.
test.each([
  ['fails', () => Promise.reject(new Error('away')), [0, 2.5, 7.5, 17.5, 37.5, 67.5]],
  ["isn't offered", () => Promise.resolve(null), [0, 30, 60]],
])('while the long poll %s, the loop refreshes at its own pace, and at once when woken', async (_, watch, seconds) => {
  const pass = ownTheClock()
  // Takes the random part out of the back-off, so the times are exact.
  vi.spyOn(Math, 'random').mockReturnValue(0)
  const began = Date.now()
  const refreshes = [] as number[]
  const loop = new NoticeDeliveryLoop({
    clock: Date,
    fence: () => new Fence(() => []),
    isSignedIn: () => true,
    refresh: async () => refreshes.push((Date.now() - began) / 1000),
    untilRefreshed: async () => {},
    watch,
  })
  loop.start()
  await pass(70_000)
  // At 70 s the loop is between two runs, so this replaces the waiting timer with one that is due
  // at once.
  loop.wake()
  await pass(0)
  loop.close()
  expect(refreshes).toEqual([...seconds, 70])
})
