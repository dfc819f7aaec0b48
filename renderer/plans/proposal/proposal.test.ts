/*
 * Tests how a proposal is found in a tool call's answer, how its schedule reads, and how
 * `ProposalStore` moves between phases. The first part builds tool calls with `proposalIn`; the
 * second drives a started store from `aCard` against a fake desktop, whose clock and answers the
 * tests control.
 */
import { expect, test } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { started } from '../../account/scripted-service.fixture.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { findPlanProposal, type PlanProposal, planScheduleText } from './plan-proposal.ts'
import { ProposalStore } from './proposal-store.ts'

const tool = 'vrd_local_plan_create'
const plan = { id: 'plan', title: '汇总', note: '' }
const proposal: PlanProposal = { proposalId: 'p', requiresConfirmation: true, expiresAt: '', plan }

/**
 * `answer` overrides fields of the proposal inside the JSON text, `call` those of the tool call
 * around it. The image entry comes first, so the text has to be found behind it.
 */
function proposalIn(answer: object, call: object = {}) {
  const result = [{ type: 'inputImage' }, { type: 'inputText', text: JSON.stringify({ ...proposal, ...answer }) }]
  const detail = JSON.stringify({ tool, success: true, result, ...call })
  return findPlanProposal({ type: 'dynamicToolCall', text: tool, detail })
}

// The first three rows spoil the call, the last three the proposal. The third has a valid
// proposal, but more than 200,000 characters of detail.
test.each([
  [{}, { success: false }],
  [{}, { result: 'text' }],
  [{}, { arguments: 'x'.repeat(200_000) }],
  [{ requiresConfirmation: false }, {}],
  [{ proposalId: '' }, {}],
  [{ plan: { ...plan, note: null } }, {}],
])('an unusable answer is no proposal (%#)', (answer, call) => {
  expect(proposalIn(answer, call)).toBeUndefined()
})

// In the first row the date and time can't be used, so the event stands in their place, and the
// unknown `yearly` is shown as it came.
test.each([
  [{ date: null, time: {}, trigger: 'event', repeat: 'yearly' }, '满足事件条件 · yearly · 按事件'],
  [
    {
      date: '2030-01-07',
      time: '09:00',
      repeat: 'once',
      scheduleMode: 'window',
      endDate: '2030-01-08',
      timeZone: 'UTC',
    },
    '2030-01-07 09:00 · 执行一次，持续到 2030-01-08 · UTC',
  ],
])('%j reads "%s"', (fields, text) => {
  const found = proposalIn({ plan: { ...plan, ...fields } })
  expect(found && planScheduleText(found)).toBe(text)
})

test('a proposal can’t make its text read in another order', () => {
  const found = proposalIn({ plan: { ...plan, title: 'a\u202eb', note: '删除 \u2067x' } })
  expect(found?.plan).toMatchObject({ title: 'a_b', note: '删除 _x' })
})

async function aCard() {
  const desk = { state: 'pending', expansions: [] as boolean[] }
  // The status is read from `desk.state` at each request, so a test changes the outcome by
  // assigning it. Confirming fails each time, whatever the state says.
  const fake = new FakeDesktop().answerKinds('vrd:local-plan', {
    'proposal-status': () => ({ state: desk.state, planId: 'plan' }),
    'confirm-proposal': () => {
      throw new DesktopError('NETWORK_ERROR', '请求超时。')
    },
  })
  aPageOn(fake)
  const card = started(
    new ProposalStore({
      desktop: fake.desktop,
      proposal: { ...proposal, expiresAt: new Date(Date.now() + 60_000).toISOString() },
      revision: 1,
      expanded: true,
      onExpanded: open => desk.expansions.push(open),
    }),
  )
  await pass()
  return { desk, fake, card }
}

test('a decision that fails is told only while the proposal is still open', async () => {
  const { desk, card } = await aCard()
  await card.decide('confirm-proposal')
  expect(card.state).toMatchObject({ phase: 'pending', message: '请求超时。' })
  desk.state = 'confirmed'
  await card.decide('confirm-proposal')
  // The request failed again, but the check found the plan confirmed, so the error is dropped and
  // the card collapses once.
  expect(card.state).toMatchObject({ phase: 'confirmed', message: '', expanded: false })
  expect(desk.expansions).toEqual([false])
})

test('it expires by itself, also when the service is a little behind', async () => {
  const { desk, card, fake } = await aCard()
  await pass(61_000)
  // One check at the start and one at about 60,010 ms. The service still says `pending`, so the
  // next comes 5 seconds later, within the second pass.
  expect(fake.asked('vrd:local-plan')).toHaveLength(2)
  desk.state = 'expired'
  await pass(5000)
  expect(card.state.phase).toBe('expired')
})

test('neither an older check, a push nor a second click disturbs a decision', async () => {
  const { card, fake } = await aCard()
  // From here requests wait for the test. The push starts a check, `held[0]`, and the cancellation
  // becomes `held[1]`; the second click and the second push must add none.
  const held = fake.hold('vrd:local-plan')
  fake.push('vrd:local-plan-changed')
  void card.decide('cancel-proposal')
  void card.decide('confirm-proposal')
  fake.push('vrd:local-plan-changed')
  await pass()
  // This check was aborted by the decision, so its `pending` must not replace `cancelling`.
  held[0]?.resolve({ state: 'pending', planId: 'plan' })
  await pass()
  expect(card.state.phase).toBe('cancelling')
  expect(held.length).toBe(2)

  // With the line gone, the check after the decision fails. The phase becomes `error`, although
  // the cancellation itself was answered with success.
  fake.disconnect('vrd:local-plan')
  held[1]?.resolve({ proposalId: 'p', cancelled: true })
  await pass()
  expect(card.state).toMatchObject({ phase: 'error', message: '暂时无法核对计划状态，请重试。' })
})
