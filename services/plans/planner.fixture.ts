/*
 * Starts the services for a test, moves their clock to a fixed morning and wraps the plans API in
 * short helpers. Requests go through `send`, and the other helpers build on it, either unwrapping
 * the answer or reducing it to an outcome. The offset kept here and the services' clock move
 * together in `goTo`, so a test that moved only one of them would see two different times.
 */
import { randomUUID } from 'node:crypto'
import { setImmediate } from 'node:timers/promises'
import { aPlanConfig, type ConfigFields } from '../../common/plans/plans.fixture.ts'
import { type ServiceOptions, startServices } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'
import { PlayedHost } from './hosts/played-host.fixture.ts'

/** The services at 08:00 UTC on Monday 7 January 2030, with a desktop that is online. */
export async function aPlanner(options?: ServiceOptions) {
  const services = await startServices(options)
  let offsetMs = 0
  const now = () => Date.now() + offsetMs
  const goTo = (time: string | number) => {
    // A short time is taken as UTC on the first day, so '09:30' becomes 2030-01-07T09:30Z; a
    // longer string needs its own date and zone. Real time keeps running between calls, hence the
    // step is measured from `now()` and not from the last target.
    const step = (typeof time === 'number' ? time : Date.parse(time.length > 5 ? time : `2030-01-07T${time}Z`)) - now()
    offsetMs += step
    services.advanceClock(step)
  }
  goTo('08:00')
  const token = services.tokenFor()
  const host = new PlayedHost(() => services.office.relay, services.trial.id)
  // Only the first space is replaced: 'GET plans/ab' becomes 'GET /api/plans/v1/plans/ab'. Each
  // body gets a fresh operation id unless it brings its own, which is how a test can repeat an
  // operation.
  const send = (address: string, body?: object, headers?: Record<string, string>) =>
    services.request(address.replace(' ', ' /api/plans/v1/'), {
      token,
      headers,
      body: body && { operation_id: randomUUID(), ...body },
    })
  const call = async (...request: Parameters<typeof send>) => {
    const { body } = await answerOf(send(...request))
    if (body.detail) throw new Error(JSON.stringify(body.detail))
    return body.result ?? body
  }
  /** Every day at nine. */
  const agentConfig = ({ schedule, ...fields }: ConfigFields = {}) =>
    aPlanConfig({
      type: 'agent',
      status: 'active',
      note: '汇总日志',
      execution_target: host.place,
      ...fields,
      schedule: { start_date: '2030-01-07', local_time: '09:00', repeat: 'daily', time_zone: 'UTC', ...schedule },
    })
  // Reads the revision just before writing, so the change doesn't conflict with earlier ones. A
  // body with its own `expected_revision` overrides it.
  const change = async (id: string, path: string, body: object) =>
    send(path.replace('…', `plans/${id}`), { expected_revision: (await call(`GET plans/${id}`)).revision, ...body })
  return {
    services,
    host,
    now,
    goTo,
    send,
    call,
    agentConfig,
    outcome: (...request: Parameters<typeof send>) => outcomeOf(send(...request)),
    create: async (fields?: ConfigFields): Promise<string> =>
      (await call('POST plans', { expected_revision: 0, config: agentConfig(fields) })).id,
    act: (id: string, action: string) => outcomeOf(change(id, 'POST …/actions', { action })),
    // The config is built from the defaults again, not from the stored plan, so a field that was
    // set at creation and isn't repeated here goes back to its default.
    edit: (id: string, fields: ConfigFields) => outcomeOf(change(id, 'PATCH …', { config: agentConfig(fields) })),
    runNow: (id: string) => outcomeOf(change(id, 'POST …/runs', {})),
    latestRun: async (id: string) => (await call(`GET plans/${id}`)).latest_run,
    /** Oldest first, as in `expired PLAN_TRIGGER_EXPIRED`. */
    occurrences: async (id: string): Promise<string[]> =>
      (await call(`GET plans/${id}/occurrences`)).items
        .map((it: { state: string; reason?: string }) => `${it.state} ${it.reason ?? ''}`.trim())
        .reverse(),
    /** The host comes by at that time, and gets what the scheduler has for it. */
    async claimAt(time: string | number = now()) {
      goTo(time)
      // When the first claim brings nothing, pending callbacks get a turn before the second one.
      const known = host.claim()
      await setImmediate()
      return known ?? host.claim()
    },
  }
}
