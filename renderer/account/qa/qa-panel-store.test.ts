/*
 * Checks when `QaPanelStore` polls and how long verification codes stay visible, by moving time
 * forward against a scripted desktop service. The tests start the store, change the scripted
 * answers between steps, and read the request count or the panel's state.
 */
import { expect, test } from 'vitest'
import type { QaExperienceState } from '../../../common/account/index.ts'
import { pass } from '../../base/page.fixture.ts'
import { aPageWithService, started } from '../scripted-service.fixture.ts'
import { QaPanelStore } from './qa-panel-store.ts'

const aPanel = () => started(new QaPanelStore(async () => true))

// Requests fall at 0, 1000 and 2000 ms. The first two are refused while restoring, the third
// learns that QA is off, and the following minute adds none, hence 3.
test('the panel asks until the account is restored, and no more once it knows that there is no QA', async () => {
  const { fake } = aPageWithService({})
  fake.refuse('vrd:qa-experience', 'ACCOUNT_RESTORING', '')
  const panel = aPanel()
  await pass(1500)
  fake.answer('vrd:qa-experience', () => ({ enabled: false as const }))
  await pass(60_000)
  expect(fake.asked('vrd:qa-experience').length).toBe(3)
  expect(panel.state.experience).toBeUndefined()
})

test('codes outlast the polls until they expire, or the generation changes', async () => {
  const { fake } = aPageWithService({})
  const run = { id: 'r', environment_id: 'qa', generation: 1, state: 'prepared', accounts: [], initialization: {} }
  const codes = [5, 60].map(seconds => ({ code: `${seconds}`, expires_at: Date.now() / 1000 + seconds }))
  fake.answer('vrd:qa-experience', ({ kind }): QaExperienceState => {
    // Only an inbox answer carries codes, so any that survive a poll were kept by the store.
    // Copying `run` matters: otherwise the later `generation++` could also change the run that the
    // store holds, and the two would compare as equal.
    return { enabled: true, environment: 'qa', pairing: '', run: { ...run }, ...(kind === 'inbox' && { codes }) }
  })
  const panel = aPanel()
  const shownAfter = (ms: number) => pass(ms).then(() => panel.state.experience?.codes?.map(({ code }) => code))
  await panel.readInbox()
  expect(await shownAfter(4000)).toEqual(['5', '60'])
  expect(await shownAfter(2000)).toEqual(['60'])
  run.generation++
  expect(await shownAfter(3000)).toBeUndefined()
})
