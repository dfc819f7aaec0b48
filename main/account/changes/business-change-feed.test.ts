/*
 * Runs the change feed against a scripted service under a clock that the tests move by hand, and
 * checks its queries, events, stored cursors and waits. Each test scripts the drive's answers
 * through aFeed, calls start, and then passes exact amounts of time. Only the drive is observed;
 * the messenger's polls stay open and say nothing.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { BusinessChangesEvent } from '../../../common/account/index.ts'
import { aSignedInAccount, boris, failureOf, MemoryDrafts, ownTheClock } from '../account.fixture.ts'
import { json, networkFailure, type Responder, silence } from '../scripted-service.fixture.ts'
import { BusinessChangeFeed } from './business-change-feed.ts'
import { aChange, aPage } from './change-page.fixture.ts'

const drive = 'GET /api/v1/drive/changes'
const cursorKey = 'business-sync-drive-user-1'

/** The drive's polls get these answers, one each. After that they are held, as the messenger's are throughout. */
async function aFeed(...answers: (object | Responder)[]) {
  const pass = ownTheClock()
  const made = await aSignedInAccount()
  const drafts = new MemoryDrafts()
  const events: BusinessChangesEvent[] = []
  const apply = vi.fn(async () => {})
  const emit = async (event: BusinessChangesEvent) => {
    if (event.domain === 'drive') events.push(event)
  }
  // A random value of 0.5 makes the spread 0.9 + 0.2 × 0.5 = 1, so the back-off times are exact.
  const feed = new BusinessChangeFeed({ ...made, drafts, apply, emit, random: () => 0.5 })
  onTestFinished(() => feed.close())
  made.service.on('GET /api/v1/', silence)
  // Registered last to first, because the answer registered latest is used first.
  for (const answer of answers.toReversed()) {
    made.service.once(drive, typeof answer === 'function' ? (answer as Responder) : () => answer)
  }
  function start() {
    feed.reconcile()
    return pass(0)
  }
  const queries = () => made.service.sentTo(drive).map(({ path }) => path.split('?')[1])
  return { ...made, feed, drafts, events, apply, pass, start, queries }
}

test('the first page is a baseline, and after it only pages that say something count', async () => {
  const { start, pass, events, queries, drafts } = await aFeed(
    aPage({ next_cursor: 'a&b' }),
    aPage({ next_cursor: 'a&b' }),
    aPage({ next_cursor: 'c', items: [aChange()], has_more: true }),
    aPage({ next_cursor: 'd', reset_required: true }),
  )
  await start()
  // Pages are 200 ms apart, so at 199 ms only the baseline has been heard.
  await pass(199)
  expect(events).toHaveLength(1)
  // Now at 401 ms: the second page came at 200 and the third at 400, and has_more brings the
  // fourth almost at once.
  await pass(202)
  expect(events.map(({ generation, baseline }) => [generation, baseline])).toEqual([
    [1, true],
    [1, false],
    [2, false],
    [3, false],
  ])
  // Unescaped, the ampersand in the cursor would begin another query parameter.
  expect(queries().slice(0, 2)).toEqual(['wait_seconds=0', 'wait_seconds=20&cursor=a%26b'])
  expect(drafts.values.get(cursorKey)).toEqual({ cursor: 'd', generation: 3 })
})

test('after a restart it goes on from the stored cursor, unless the service has forgotten that', async () => {
  const { start, pass, drafts, events, queries } = await aFeed(aPage({ next_cursor: 'b' }), json(422), aPage())
  // Has to be stored before start, since a poll reads its cursor only once.
  drafts.values.set(cursorKey, { cursor: 'a', generation: 7 })
  await start()
  // 200 ms until the second query, then a back-off of 1000 ms after the 422, which drops the
  // cursor.
  await pass(1200)
  expect(queries()).toEqual(['wait_seconds=20&cursor=a', 'wait_seconds=20&cursor=b', 'wait_seconds=0'])
  expect(events.slice(0, 2)).toMatchObject([{ generation: 8, baseline: true }, { online: false }])
})

test('a service that promises more but stays where it is isn’t asked without a pause', async () => {
  const { start, pass, queries } = await aFeed(...Array(100).fill(aPage({ next_cursor: 'b', has_more: true })))
  await start()
  await pass(10_000)
  // The second answer repeats the cursor and counts as a failure, as do those after it. With waits
  // of 1, 2 and 4 seconds the queries fall at about 0, 0, 1, 3 and 7 seconds, and the next would
  // come at 15.
  expect(queries()).toHaveLength(5)
})

test('a page that couldn’t be applied is fetched again', async () => {
  const page = aPage({ next_cursor: 'b', items: [aChange()] })
  const { start, pass, apply, drafts, events, queries } = await aFeed(page, page)
  drafts.values.set(cursorKey, { cursor: 'a', generation: 1 })
  apply.mockRejectedValueOnce(new Error('disk full'))
  await start()
  // The failed apply comes before the event and the write, so the stored cursor hasn't moved.
  expect(drafts.values.get(cursorKey)).toMatchObject({ cursor: 'a' })
  await pass(1000)
  expect(queries()).toEqual(['wait_seconds=20&cursor=a', 'wait_seconds=20&cursor=a'])
  expect(events).toMatchObject([{ online: false }, { online: true, page }])
})

test('a cursor that can’t be read doesn’t stop the feed for good', async () => {
  const { start, pass, drafts, events } = await aFeed(aPage())
  // Reads fail and writes succeed. The first step reports being offline, and the second goes on
  // without a cursor.
  vi.spyOn(drafts, 'action').mockImplementation(
    async ({ kind }) => kind === 'write' || Promise.reject(new Error('bad')),
  )
  await start()
  await pass(1000)
  expect(events.map(event => event.online)).toEqual([false, true])
})

test('it waits longer after each failure, as long as the service asks, and briefly again after a success', async () => {
  const offline = () => networkFailure()
  const answers = [
    offline,
    json(500),
    aPage({ items: Array(101).fill(aChange()) }),
    aPage({ next_cursor: '' }),
    offline,
    offline,
    offline,
    offline,
    json(429, {}, { 'retry-after': '90' }),
    aPage(),
    offline,
    json(501),
    aPage(),
  ]
  const askedAt: number[] = []
  const timed = answers.map(answer => () => {
    askedAt.push(Date.now())
    return typeof answer === 'function' ? answer() : answer
  })
  const { start, pass } = await aFeed(...timed)
  await start()
  await pass(400_000)
  const waits = askedAt.slice(1).map((at, index) => (at - (askedAt[index] ?? 0)) / 1000)
  // Failures double the wait up to 60 seconds. The 429 asks for 90, which is more than 60 and
  // wins. The good page resets the count, hence 0.2 and then 1, and the 501 goes straight to 60.
  expect(waits).toEqual([1, 2, 4, 8, 16, 32, 60, 60, 90, 0.2, 1, 60])
})

test('it starts only once it knows the user’s number', async () => {
  const { start, pass, service, queries } = await aFeed()
  // This id isn't a plain positive number, so no poll starts until the profile is asked for again
  // after 15 seconds.
  service.once('GET /api/auth/me', () => ({ id: '../7' }))
  await start()
  await pass(14_999)
  expect(queries()).toEqual([])
  await pass(1)
  expect(queries()).toHaveLength(1)
})

test('a window that comes to the front hears the last state again, without its page', async () => {
  const { start, feed, events } = await aFeed(aPage())
  await start()
  feed.subscribe({ revision: 1, foreground: false })
  feed.subscribe({ revision: 1, foreground: true })
  // Only the call with foreground true repeats the event; the other adds nothing.
  expect(events.slice(1)).toEqual([{ revision: 1, domain: 'drive', generation: 1, online: true, baseline: true }])
  expect(await failureOf(() => feed.subscribe({ revision: 0, foreground: true }))).toBe('SESSION_CHANGED 账户已变更。')
  // The missing foreground is refused before the revision is even compared.
  expect(await failureOf(() => feed.subscribe({ revision: 1 }))).toBe('INVALID_INPUT 无效的同步状态。')
})

test('each account has a loop of its own, and a closed feed has none', async () => {
  const { start, pass, feed, signInDesk, service, events } = await aFeed()
  await start()
  await signInDesk.login(boris)
  await start()
  feed.close()
  await start()
  await pass(120_000)
  // The last character of the token tells the two accounts apart. The third start adds no request,
  // because the feed is closed.
  expect(service.sentTo(drive).map(({ token, signal }) => [token?.at(-1), signal?.aborted])).toEqual([
    ['1', true],
    ['2', true],
  ])
  // An aborted poll must not report that it is offline.
  expect(events).toEqual([])
})
