/*
 * Drives AvatarWatch with a clock moved by hand and a fake feed. Each question to the feed lands
 * in asked with its wait and signal, and stays open until the test settles it or the watch aborts
 * it, so a test can count the questions and choose how they end.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ownAvatarPath as path } from '../../../common/collaboration/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import { systemClock as clock } from '../../../lib/pure/clock.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { ownTheClock } from '../../account/account.fixture.ts'
import { base64Sealer as sealer } from '../sealer.fixture.ts'
import { AvatarVersions } from './avatar-versions.ts'
import { type AvatarFeed, AvatarWatch } from './avatar-watch.ts'

const anAnswer = (revision: string) => ({
  schema_version: 'vrd.avatar-changes/v1',
  changes: [{ path, owner: `principal_${'a'.repeat(32)}`, revision, available: false }],
  lease_seconds: 30,
})

async function aWatch() {
  const versions = new AvatarVersions({ file: join(await temporaryFolder(), 'versions'), owner: '', sealer, clock })
  const pass = ownTheClock()
  const asked: (Deferred<unknown> & { waitSeconds: number; signal: AbortSignal })[] = []
  const feed: AvatarFeed = {
    watchAvatarChanges(_items, waitSeconds, signal) {
      const answer = deferred<unknown>()
      // Ends an aborted question at once; the watch waits for a poll's end before it asks on
      // behalf of reads.
      signal.addEventListener('abort', () => answer.reject(signal.reason))
      asked.push({ ...answer, waitSeconds, signal })
      return answer.promise
    },
  }
  const closing = new AbortController()
  const { signal } = closing
  const onChange = vi.fn()
  const fence = new Fence(() => [signal.aborted])
  const watch = new AvatarWatch({ feed, versions, ready: Promise.resolve(), clock, fence, signal, onChange })
  onTestFinished(async () => {
    closing.abort()
    await Promise.all([watch.close(), versions.flush()])
  })
  return { watch, versions, asked, onChange, pass }
}

test('polls while something is on screen, tells only of real changes, and stops with the last subscription', async () => {
  const { watch, asked, onChange, pass } = await aWatch()
  watch.subscribe('1:a', path)
  await pass(100)
  // The first none is new to the versions and is told, the second is no change, and denied is one
  // again: two calls. After the third answer a fourth question is open.
  for (const revision of ['none', 'none', 'denied']) {
    asked.at(-1)?.resolve(anAnswer(revision))
    await pass(1000)
  }
  expect(onChange.mock.calls).toEqual([[[path]], [[path]]])

  // Another key for the same path leaves the set of watched paths as it was, so the poll goes on,
  // also when the first key is dropped.
  watch.subscribe('1:b', path)
  watch.unsubscribe(key => key === '1:a')
  expect(asked.at(-1)?.signal.aborted).toBe(false)
  watch.unsubscribe(() => true)
  await pass(60_000)
  expect(asked.length).toBe(4)
  expect(asked.at(-1)?.signal.aborted).toBe(true)
  expect(vi.getTimerCount()).toBe(0)
})

test('backs off while the service fails, but polls at once when woken', async () => {
  const { watch, asked, pass } = await aWatch()
  watch.subscribe('1:a', path)
  await pass(100)
  for (const delayMs of [2000, 4000, 8000, 16_000, 32_000, 60_000]) {
    const count = asked.length
    asked.at(-1)?.reject(new Error('down'))
    // The delays vary at random, so each is tested from both sides: for 2000 ms, nothing new by
    // 1780 and another question by 2220.
    await pass(delayMs * 0.89)
    expect(asked).toHaveLength(count)
    await pass(delayMs * 0.22)
    expect(asked).toHaveLength(count + 1)
  }
  watch.wake()
  await pass(0)
  // One first question, six after failures and one after the wake.
  expect(asked).toHaveLength(8)
})

test('reads that come together interrupt the poll for one short question, whose answer holds for its lease', async () => {
  const { watch, versions, asked, pass } = await aWatch()
  watch.subscribe('1:a', path)
  await pass(100)
  const reads = [watch.confirm(path), watch.confirm(path)]
  await pass(20)
  // The short question is already out, but this read still joins it, since the refresh hasn't
  // ended.
  reads.push(watch.confirm(path))
  asked[1]?.resolve(anAnswer('none'))
  await Promise.all(reads)
  expect(asked).toMatchObject([{ waitSeconds: 20, signal: { aborted: true } }, { waitSeconds: 0 }])

  await pass(29_999)
  expect(versions.isFresh(path)).toBe(true)
  expect(asked.length).toBe(3)
  // Reaches 30,000 ms, the whole lease, which no longer counts as fresh. The poll begun meanwhile
  // is still unanswered and renews nothing.
  await pass(1)
  expect(versions.isFresh(path)).toBe(false)
})

test.each([
  ['has no feed', null, 300_000],
  ['is down', new DesktopError('AVATAR_SYNC_UNAVAILABLE', ''), 5000],
])('a service that %s is left alone for a while', async (_, outcome, pauseMs) => {
  const { watch, asked, pass } = await aWatch()
  const read = watch.confirm(path)
  await pass(20)
  asked[0]?.[outcome ? 'reject' : 'resolve'](outcome)
  await read
  // Subscribing would normally ask after 100 ms; here the rest of the pause is longer and decides.
  watch.subscribe('1:a', path)
  await pass(pauseMs - 1)
  expect(watch.isWithoutFeed).toBe(true)
  expect(asked.length).toBe(1)
  await pass(1)
  expect(watch.isWithoutFeed).toBe(false)
  expect(asked.length).toBe(2)
})

test('the 513th subscription is refused, one that exists is not', async () => {
  const { watch } = await aWatch()
  // All share one path, as the limit counts subscriptions and not avatars.
  for (let count = 0; count < 512; count++) watch.subscribe(`1:${count}`, path)
  watch.subscribe('1:0', path)
  expect(() => watch.subscribe('1:512', path)).toThrow('头像订阅过多。')
})
