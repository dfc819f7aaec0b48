/*
 * Tests the outbox of one conversation by letting time pass and checking what its polls show, hand
 * over or drop. The helper starts a store for the friend `f` against a faked desktop bridge; its
 * `cards` are the shares still under way.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ShareJobSummary } from '../../../common/sharing/index.ts'
import { raiseWindowEvent } from '../../base/index.ts'
import { pass } from '../../base/page.fixture.ts'
import { aJob, aSharingPage } from '../sharing.fixture.ts'
import type { DeliveryHost } from './confirmed-deliveries.ts'
import { isUnderWay, OutboxStore } from './outbox-store.ts'

async function anOutbox(jobsNow: () => ShareJobSummary[], onConfirmed: DeliveryHost['onConfirmed']) {
  const { fake } = aSharingPage()
  // Made once and cloned for each answer, so repeated listings are equal in content but not the
  // same objects.
  const jobs = jobsNow()
  fake.answerKinds('vrd:share', { jobs: () => ({ jobs: structuredClone(jobs) }) })
  const outbox = new OutboxStore({ kind: 'friend', id: 'f' }, { isShown: id => id === 'shown', onConfirmed })
  onTestFinished(outbox.start())
  await pass()
  return { fake, outbox, cards: () => outbox.state.shares.filter(isUnderWay).map(({ job }) => job.id) }
}

test('what is under way to this friend has a card, and what has just arrived is handed over once', async () => {
  const onConfirmed = vi.fn(async (_ids: string[]) => {})
  const { cards } = await anOutbox(
    () => [
      aJob('running', { status: 'pending', messageIds: [] }, { status: 'running' }),
      aJob('paused', { status: 'unknown' }, { status: 'paused' }),
      aJob('cancelled', { status: 'unknown' }, { status: 'cancelled' }),
      aJob('to a group', { kind: 'group', status: 'pending' }, { status: 'paused' }),
      aJob('arrived here', { messageIds: ['new'] }, { status: 'paused' }),
      aJob('on screen', { messageIds: ['shown'] }),
      aJob('old', { confirmedAt: new Date(Date.now() - 61_000).toISOString() }),
    ],
    onConfirmed,
  )
  await pass(10_000)
  // The listing is reversed for the cards, so the later of the two comes first.
  expect(cards()).toEqual(['paused', 'running'])
  // Several polls have passed, yet there is one call. 'on screen' is shown already, and 'old'
  // arrived 61 s ago, past the limit of 60 s.
  expect(onConfirmed.mock.calls.map(([ids]) => ids)).toEqual([['new']])
})

test('messages that cannot be found yet are asked for after ever longer pauses', async () => {
  const times: number[] = []
  await anOutbox(
    () => [aJob('1', {})],
    async () => {
      // Six calls fail and the seventh succeeds. The pauses asked for are 2, 4, 8 and 16 s, then
      // 32 s cut to 30 s; ticks stretch the first four to 3, 4.5, 9 and 16.5 s.
      if (times.push(Date.now()) < 7) throw new Error('消息正在同步')
    },
  )
  await pass(300_000)
  // Each pause ends at the next tick of 1.5 s.
  expect(times.slice(1).map((time, index) => (time - (times[index] ?? 0)) / 1000)).toEqual([3, 4.5, 9, 16.5, 30, 30])
})

test('a listing that was asked for before the account changed is never shown', async () => {
  const { fake, cards } = await anOutbox(() => [], vi.fn())
  const calls = fake.hold('vrd:share')
  await pass(4500)
  raiseWindowEvent('vrd:account-changed')
  await pass()
  // Answers the read begun before the change, which had kept later ticks from asking. The second
  // call is the read that the change began.
  calls[0]?.resolve({ jobs: [aJob('other', { status: 'pending' }, { status: 'paused' })] })
  await pass()
  expect(calls.length).toBe(2)
  expect(cards()).toEqual([])
})
