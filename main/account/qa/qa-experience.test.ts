/*
 * Drives `QaExperience` through joining, refreshing and leaving runs against the test services,
 * with a real record file and with mocks for signing in and out. Every test starts from
 * `aQaBuild`, which opens a run and gets a hand-over code for this installation's pairing. The
 * tests then judge by the mocks' calls and by the requests that arrived. Steps within a test build
 * on each other, since a code serves once and the record outlives each action.
 */
import { expect, test, vi } from 'vitest'
import { systemClock } from '../../../lib/pure/clock.ts'
import { faults, startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { createDevelopmentSealer } from '../../core/storage/development-sealer.ts'
import { failureOf } from '../account.fixture.ts'
import { isQaToken } from '../sign-in/qa-token.ts'
import { QaExperience } from './qa-experience.ts'
import { openQaRecord } from './qa-record.ts'

/**
 * `environment` is only what the desktop is told. The service's run doesn't follow it, which is
 * how `staging` produces a mismatch.
 */
async function aQaBuild(environment = 'qa') {
  const services = await startServices()
  const userData = await temporaryFolder()
  const join = vi.fn(async () => {})
  const revoke = vi.fn(async () => {})
  // Each call makes a new object over the same folder, so a second one acts as a restart: nothing
  // is left in memory, but the saved record is.
  const start = () =>
    new QaExperience({
      qa: { environment, origin: services.origin },
      file: openQaRecord(userData, createDevelopmentSealer(userData)),
      platform: 'linux',
      clock: systemClock,
      join,
      revoke,
    })
  const experience = start()
  const { qaRuns, qaBindings } = services.office
  const run = qaRuns.open()
  // Asking for the state creates the record and its pairing. This has to precede the code, which
  // is issued for that pairing.
  const pairing = JSON.parse((await experience.action({ kind: 'state' })).pairing)
  const ticket = qaBindings.issueHandOverCode(run.id, pairing)
  return { services, qaRuns, qaBindings, run, pairing, ticket, experience, start, join, revoke }
}

test('what is no hand-over code, is made for another desktop, or has served, joins nothing', async () => {
  const { qaBindings, run, pairing, ticket, experience, join } = await aQaBuild()
  const joinWith = (text: unknown) => failureOf(experience.action({ kind: 'join', ticket: text }))
  // None of these yields a JSON value to look into: the first isn't text, the second doesn't
  // parse, and the third parses to null.
  for (const text of [undefined, 'letters', 'null'])
    expect(await joinWith(text)).toBe('INVALID_INPUT 请粘贴后台生成的交接码。')
  // These parse but hold no usable ticket: 7 has no fields, and 31 characters are one short of the
  // minimum of 32.
  for (const text of ['7', `{"ticket":"${'t'.repeat(31)}"}`])
    expect(await joinWith(text)).toBe('INVALID_INPUT 交接码无效。')
  expect(await failureOf(experience.action({ kind: 'other' }))).toBe('INVALID_INPUT 无效的 QA 操作。')

  // The code is well formed, so the desktop sends it; the service is what refuses it, for its
  // different challenge.
  const foreign = qaBindings.issueHandOverCode(run.id, { ...pairing, challenge: '0'.repeat(64) })
  const refused = 'QA_REQUEST_FAILED QA_TICKET_INVALID'
  expect(await joinWith(foreign)).toBe(refused)
  // The same ticket works once and then fails just as the foreign one did. The refusals before it
  // haven't used it up.
  expect(await joinWith(ticket)).toBe('no failure')
  expect(await joinWith(ticket)).toBe(refused)
  expect(join).toHaveBeenCalledOnce()
})

test('a run of another environment is neither stored nor signed in to', async () => {
  const { ticket, experience, join } = await aQaBuild('staging')
  expect(await failureOf(experience.action({ kind: 'join', ticket }))).toMatch('QA_ENVIRONMENT_MISMATCH')
  // The mismatch is found before anything is saved, so the state shows no run.
  expect((await experience.action({ kind: 'state' })).run).toBeUndefined()
  expect(join.mock.calls).toEqual([])
})

test('an id from the service leads no request to another path', async () => {
  const { services, qaRuns, run, ticket, experience } = await aQaBuild()
  const tokens = { panel_token: 'p', cleanup_token: 'c', access_token: 'a' }
  // Both ids try to climb out of their place in the path. The rest of the answer is good, so the
  // join itself succeeds.
  const answer = { ...tokens, binding_id: '../..', run: { ...qaRuns.record(run), id: '../..' } }
  services.faults.next(/exchange/, faults.answerWith(200, answer))
  await experience.action({ kind: 'join', ticket })
  // A refresh swallows the failure of a single binding, so this resolves. The inbox below lets the
  // same failure through.
  await experience.action({ kind: 'refresh' })
  expect(await failureOf(experience.action({ kind: 'inbox' }))).toMatch('NOT_FOUND')
  // The one request is the exchange: the bad ids were refused before anything was sent for them.
  expect(services.requests()).toHaveLength(1)
})

test('a revocation is tried until the sign-out works, carried out once, and remembered over a restart', async () => {
  const { services, qaRuns, qaBindings, run, ticket, experience, start, revoke } = await aQaBuild()
  const receipts = (kind: RegExp) => services.requests(kind).map(request => request.json())
  const { pairing } = await experience.action({ kind: 'join', ticket })
  await experience.action({ kind: 'refresh' })
  expect(revoke).not.toHaveBeenCalled()

  qaBindings.revoke(run.id)
  // The first refresh after the revocation can't sign out, so it reports `unconfirmed` and keeps
  // the run. The second succeeds, reports `stopped` and closes the run.
  revoke.mockRejectedValueOnce(new Error('A task would not stop'))
  expect((await experience.action({ kind: 'refresh' })).run?.id).toBe(run.id)
  await experience.action({ kind: 'refresh' })
  expect(receipts(/execution-receipt/)).toMatchObject([{ state: 'unconfirmed' }, { state: 'stopped', generation: 2 }])
  expect(qaRuns.read(run.id).stage).toBe('closed')

  qaRuns.destroy(run.id)
  expect(await start().action({ kind: 'refresh' })).toEqual({ enabled: true, environment: 'qa', pairing })
  // Still the two calls from before the restart: the stored stop generation equals the service's,
  // so the new object doesn't sign out again. It only sends the device receipt.
  expect(revoke.mock.calls.length).toBe(2)
  expect(receipts(/device-receipts/).length).toBe(1)
  expect(services.refusals).toEqual([])
})

test("a session outside the run is known to be so, and doesn't hold its revocation up", async () => {
  const { services, run } = await aQaBuild()
  // The check is bound to the run and its generation, so the guest's token passes and the trial
  // account's doesn't.
  const isOfRun = (id: number) =>
    isQaToken(services.tokenFor({ id }), { environment: 'qa', runId: run.id, generation: run.generation })
  expect(isOfRun(run.guestId)).toBe(true)
  expect(isOfRun(services.trial.id)).toBe(false)
})
