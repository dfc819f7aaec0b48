/*
 * These tests run `RewardsStore` against a scripted service and check which parts of the data it
 * shows, which problem it reports and when it closes the dialog. The answers are looked up anew at
 * each request, so a test can change them between two loads. Copying goes through the faked
 * desktop instead, whose replies are set separately.
 */
import { expect, test, vi } from 'vitest'
import { signedOut } from '../../shell/desktop.fixture.ts'
import { aPageWithService, refusal, started } from '../scripted-service.fixture.ts'
import { RewardsStore } from './rewards-store.ts'

const referral = 'GET /referrals/me'
const points = 'GET /activity-points/me'
const rewards = 'GET /activity-rewards/me'

const anItem = { id: 'a', name: '会员', price: 100, remaining: 3 }

/**
 * `changes` is spread last, so an entry replaces the working answer of the same address and the
 * others stay.
 */
function aDialog(changes: Record<string, unknown> = {}) {
  const service = aPageWithService({
    [referral]: { eligible: true },
    'POST /code': { code: 'ABCD2345' },
    [points]: { user_id: 7, balance: 90 },
    [rewards]: { available: true },
    ...changes,
  })
  const close = vi.fn()
  return { ...service, close, store: started(new RewardsStore(close)) }
}

// One part can fail without the others: a refused `rewards` still leaves referral and points. A
// balance of the wrong type drops the points without a problem, whereas a list whose only item is
// malformed is reported as `failed`. With `anItem` beside the malformed one, the part loads.
test.each([
  [{}, 'referral points rewards', undefined],
  [{ [points]: refusal(404), [rewards]: { available: false } }, 'referral', undefined],
  [{ [points]: { user_id: 7, balance: '90' } }, 'referral rewards', undefined],
  [{ [points]: { user_id: 7, balance: 90, items: [{ price: '贵' }] } }, 'referral rewards', 'failed'],
  [{ [rewards]: { available: true, items: [{ price: '贵' }, anItem] } }, 'referral points rewards', undefined],
  [{ [rewards]: refusal(503) }, 'referral points', 'failed'],
  [{ [referral]: refusal(403, 'REWARDS_NOT_ENABLED') }, 'points rewards', 'unavailable'],
  [{ 'POST /code': refusal(503) }, '', 'failed'],
])('with %j the dialog has "%s", and the problem %s', async (changes, loaded, problem) => {
  const { store } = aDialog(changes)
  await store.load()
  const parts = (['referral', 'points', 'rewards'] as const).filter(part => store.state[part])
  expect(parts.join(' ')).toEqual(loaded)
  expect(store.state.problem).toEqual(problem)
  expect(store.state.loading).toBe(false)
})

test('a failure is shown, with its button, until the next load has ended', async () => {
  const { store, answers } = aDialog({ [points]: refusal(503) })
  await store.load()
  answers[points] = { user_id: 7, balance: 90 }
  // Not awaited yet, because `load` sets `loading` before its first wait, and the old problem must
  // still be there then.
  const loading = store.load()
  expect(store.state).toMatchObject({ loading: true, problem: 'failed' })
  await loading
  expect(store.state).toMatchObject({ loading: false, problem: undefined })
})

test('the dialog closes when nobody is signed in any more', async () => {
  const { store, fake, close } = aDialog()
  fake.changeAccount(signedOut())
  await store.load()
  expect(close).toHaveBeenCalledOnce()
})

test('a copy that succeeds takes back the failure of the one before', async () => {
  const { store, fake } = aDialog()
  await store.load()
  const copy = () => store.copyInvitation('code', { language: 'zh-CN', say: chinese => chinese, time: String })

  fake.refuse('vrd:copy-text', 'UNAVAILABLE', '')
  await copy()
  expect(store.state).toMatchObject({ copied: false, problem: 'copyFailed' })

  fake.answer('vrd:copy-text', () => null)
  await copy()
  expect(store.state).toMatchObject({ copied: true, problem: undefined })
})
