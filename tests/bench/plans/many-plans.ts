/*
 * Compares how long a due run takes to start, and a page of plans to load, between 100 and 10,000
 * plans, directly against the services and without a window. `measure` fills fresh services, times
 * the page 101 times, and then moves the clock on by a day per round so that one plan comes due.
 * The figures are ratios, so the speed of the machine largely cancels out.
 */
import { ok } from 'node:assert/strict'
import { setImmediate } from 'node:timers/promises'
import { aPlanConfig } from '../../../common/plans/plans.fixture.ts'
import type { PlanConfig } from '../../../services/plans/config/plan-config.ts'
import { PlayedHost } from '../../../services/plans/hosts/played-host.fixture.ts'
import { dayMs } from '../../../services/store/durations.ts'
import { TestServices } from '../../support/services.ts'
import { durationMs, type Figure, median } from '../measuring/figure.ts'

const runsPerPlan = 10
const rounds = 101

export async function* manyPlans(): AsyncIterable<Figure> {
  // The first warms the code up.
  await measure(100)
  const few = await measure(100)
  const many = await measure(10_000)
  const figure = (what: string, value: number) => ({
    name: `${what} with 10,000 plans, against 100`,
    value,
    unit: 'x',
    goal: { atMost: 2 },
  })
  yield figure('starting a due run', many.startMs / few.startMs)
  yield figure('a page of 100', many.pageMs / few.pageMs)
}

async function measure(planCount: number) {
  const services = await TestServices.start()
  try {
    const host = new PlayedHost(() => services.office.relay, services.trial.id)
    fill(services, host, planCount)
    const token = services.tokenFor()
    // The length check keeps a short error reply from passing for a fast page.
    const readPage = async () =>
      ok((await (await services.request('GET /api/plans/v1/plans?limit=100', { token })).text()).length > 50_000)
    const starts = [] as number[]
    const pages = [] as number[]
    // Pages come first, because the start rounds move the clock by 101 days and add runs.
    for (let round = 0; round < rounds; round++) pages.push(await durationMs(readPage))
    for (let round = 0; round < rounds; round++) starts.push(await msUntilDispatch(services, host))
    return { startMs: median(starts), pageMs: median(pages) }
  } finally {
    await services.close()
  }
}

/** All are active, and only the first comes round in the days that are measured. */
function fill({ office: { planner }, trial }: TestServices, host: PlayedHost, planCount: number): void {
  const tomorrow = new Date(Date.now() + dayMs).toISOString()
  for (let index = 0; index < planCount; index++) {
    // Cut from the ISO time: `2030-05-06T07:08:09.000Z` gives `2030-05-06` and `07:08`. As the
    // seconds are dropped, moving the clock on by one day is enough to reach the start.
    const start_date = index === 0 ? tomorrow.slice(0, 10) : '2099-01-01'
    const schedule = { start_date, local_time: tomorrow.slice(11, 16), time_zone: 'UTC', repeat: 'daily' } as const
    const config = aPlanConfig({ type: 'agent', status: 'active', execution_target: host.place, schedule })
    const plan = planner.plans.add(trial.id, config as PlanConfig)
    // The history grows with the plans: 10,000 of them have 100,000 finished runs.
    for (let run = 0; run < runsPerPlan; run++)
      planner.runStore.change(planner.runs.open(plan, 0), { state: 'success' })
  }
}

async function msUntilDispatch(services: TestServices, host: PlayedHost): Promise<number> {
  const ms = await durationMs(async () => {
    services.advanceClock(dayMs)
    host.claim()
    // One turn of the event loop lets work set off by the clock and the claim go on, within the
    // measured time.
    await setImmediate()
  })
  const operation = host.claim()
  ok(operation, 'The run was not dispatched')
  // The run is brought to its end outside the measured time, so that it is not still open when the
  // plan comes due the next day.
  host.acknowledge(operation)
  host.forget('plan_runs')
  host.report(operation, 'success')
  await setImmediate()
  return ms
}
