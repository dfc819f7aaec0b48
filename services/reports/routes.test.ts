/*
 * Sends batches to the report routes of started services and compares the answers with what should
 * be accepted, repeated, rejected or expired. The first test also reads the noted effects, to see
 * which account each stored observation was booked under.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'
import { anEvent, anObservation } from './events.fixture.ts'

test('observations are judged one by one and stored once; anonymous ones name no account session', async () => {
  const services = await startServices()
  const send = async (path: string, events: object[], token?: string) => {
    const body = { schema_version: 2, events }
    return (await answerOf(services.request(`POST /api/v1/observability/${path}`, { token, body }))).body
  }
  const sound = anObservation({ account_session_id: randomUUID() })
  // Free text in reason_code makes this one invalid, while its event_id stays readable for the
  // rejection.
  const talkative = anObservation({ attributes: { reason_code: 'what the user wrote' } })

  // The bad event sits between two copies of a good one. The first copy is stored, and the second
  // is still reached and counted as a duplicate.
  expect(await send('batches', [sound, talkative, sound], services.tokenFor())).toMatchObject({
    accepted: [sound.event_id],
    duplicates: [sound.event_id],
    rejected: [{ event_id: talkative.event_id, code: 'EVENT_FIELDS_INVALID' }],
  })
  // The event that was fine for a signed-in user is refused here, because the anonymous schema has
  // no account_session_id.
  expect(await send('anonymous-reports', [sound, anObservation()])).toMatchObject({
    rejected: [{ message: 'event.account_session_id is not known' }],
  })
  // Two effects for four valid submissions or repeats: the duplicate and the rejected events add
  // none.
  expect(services.effects('observation.stored').map(({ accountId }) => accountId)).toEqual([
    services.trial.id,
    undefined,
  ])
})

test('activity of more than a week ago is answered as expired', async () => {
  const services = await startServices()
  const activity = { contract: 'retention-v1', operation_id: 'op', action: 'plan_run', initiator: 'user' }
  const anAction = () => ({ ...anEvent(), ...activity, entrypoint: 'desktop', runtime_platform: 'linux' })
  const fresh = anAction()
  // The later occurred_at replaces the one from anEvent, and lies far beyond the seven days.
  const old = { ...anAction(), occurred_at: '2020-01-01T00:00:00+08:00' }
  const options = { token: services.tokenFor(), body: { events: [fresh, old] } }
  const { body } = await answerOf(services.request('POST /api/v1/telemetry/activity-events', options))
  expect(body).toEqual({ accepted: [fresh.event_id], duplicates: [], expired: [old.event_id], ignored: [] })
})

// The limit is inclusive, and one event too many refuses the whole batch.
test.each([
  [100, '200'],
  [101, '422 REQUEST_INVALID'],
])('a telemetry batch of %i is answered %s', async (length, outcome) => {
  const services = await startServices()
  const heartbeat = () => ({ ...anEvent(), name: 'heartbeat', session_id: randomUUID(), platform: 'linux' })
  const options = { token: services.tokenFor(), body: { events: Array.from({ length }, heartbeat) } }
  expect(await outcomeOf(services.request('POST /api/v1/telemetry/events', options))).toBe(outcome)
})
