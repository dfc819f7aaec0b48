/*
 * Plays a year of daily events against the real services with a played host and a clock that the
 * test moves. Seven plans with different schedules, and one for a human, share the same days,
 * while seeded mishaps take the host or the services away, slow a run down or set the clock back.
 * At the end the stored occurrences are compared with times worked out independently, and the
 * operations that the host received with the runs that succeeded.
 */
import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { ConfigFields } from '../../../common/plans/plans.fixture.ts'
import { seededRandom } from '../../../tests/support/random.ts'
import { dayMs, hourMs, minuteMs } from '../../store/durations.ts'
import type { PlanOperation } from '../hosts/played-host.fixture.ts'
import { aPlanner } from '../planner.fixture.ts'

/**
 * A Monday, so `index % 7` is 0 on Mondays and below 5 on workdays.
 */
const firstDay = Date.UTC(2030, 0, 14)
const happenings = ['calm', 'calm', 'calm', 'calm', 'host away', 'services off', 'slow run', 'clock back'] as const

/** 02:30 on each day, by the platform's own zone data: the first of a repeated time, 03:30 for a skipped one. */
function dueTimes(timeZone: string): number[] {
  // Swedish dates read like 2030-01-14 02:30, so comparing them as text compares them in time.
  const format = new Intl.DateTimeFormat('sv', { timeZone, dateStyle: 'short', timeStyle: 'short' })
  return Array.from({ length: 365 }, (_, index) => {
    const midnight = firstDay + index * dayMs
    // Half past each hour, from 9.5 hours before UTC midnight to 13.5 after it. 02:30 in Shanghai
    // is 18:30 UTC on the day before, which is hour 4: 4 - 9.5 = -5.5.
    const halfHours = Array.from({ length: 24 }, (_, hour) => midnight + (hour - 9.5) * hourMs)
    return halfHours.find(at => format.format(at) >= `${new Date(midnight).toISOString().slice(0, 10)} 02:30`) ?? 0
  })
}

test.each(['Asia/Shanghai', 'Europe/Berlin', 'America/New_York'])(
  'in a year in %s each occurrence stands once, and each run is carried out once',
  async time_zone => {
    const { services, host, now, goTo, create } = await aPlanner()
    const days = dueTimes(time_zone)
    const condition = { predicate: 'turn', source: host.place, session_id: 'other', path: null } as const
    const plan = (schedule: ConfigFields['schedule'], fields?: ConfigFields) =>
      create({ ...fields, schedule: { start_date: '2030-01-14', local_time: '02:30', time_zone, ...schedule } })
    const window = { mode: 'window', interval_minutes: 1440, end_date: '2030-03-01', end_time: '00:00' } as const
    const daily = await plan({})
    // The map below holds this same array, so the turns added during the year become the expected
    // times of the event plan.
    const turns: number[] = []
    // The window ends at midnight before 1 March, which leaves 18 days of January and 28 of
    // February: 46.
    const expected = new Map([
      [daily, days],
      [await plan({ repeat: 'workdays' }), days.filter((_, index) => index % 7 < 5)],
      [await plan({ repeat: 'weekly' }), days.filter((_, index) => index % 7 === 0)],
      [await plan({ repeat: 'once' }), days.slice(0, 1)],
      [await plan({ ...window, repeat: 'once' }), days.slice(0, 46)],
      [await plan({ trigger: 'both', condition }), days],
      [await plan({ trigger: 'event', condition }), turns],
    ])
    const todo = await plan({}, { type: 'human' })

    const carriedOut: string[] = []
    const unfinished: PlanOperation[] = []
    // A slow call leaves its operations running, and they stay in `unfinished` until a later call
    // that isn't slow. The waits for setImmediate let the services' own loop run between the
    // host's steps.
    async function work(isSlow = false) {
      host.claim()
      await setImmediate()
      for (let operation = host.claim(); operation; operation = host.claim()) {
        carriedOut.push(operation.plan_context.execution_id)
        host.acknowledge(operation)
        host.report(operation, 'running')
        unfinished.push(operation)
      }
      if (isSlow) return
      for (const operation of unfinished.splice(0)) host.report(operation, 'success')
      await setImmediate()
      // This empties only the host's own copy. The relay keeps the ended runs until the next
      // report replaces the catalogue.
      host.forget('plan_runs')
    }
    /** Pausing and activating makes the plan look for its next time anew. */
    function rearm() {
      const { plans, planStore } = services.office.planner
      plans.act(plans.act(planStore.read(daily), 'pause'), 'activate')
    }

    // A fixed seed for each zone name, so a year that fails can be played again.
    const random = seededRandom(time_zone.length)
    for (const [index, due] of days.entries()) {
      // The last four days are calm, so that slow runs can end before the records are compared.
      const happening = index > 360 ? 'calm' : happenings[Math.floor(random() * happenings.length)]
      if (happening === 'services off') await services.stop()
      // On these days the due time is noticed three hours late, and no turn ends.
      goTo(due + (happening === 'host away' || happening === 'services off' ? 3 * hourMs : 0))
      await services.resume()
      if (happening === 'host away' || happening === 'services off') continue
      await work(true)
      goTo(due + minuteMs + 500)
      if (index % 31 === 0) host.forget('plan_events')
      turns.push(due + minuteMs)
      host.endTurn(`turn-${index}`, due + minuteMs)
      await work(happening === 'slow run')
      if (happening !== 'clock back') continue
      // The days just passed lie ahead again, and rearming makes the daily plan look for them.
      // They must not get a second occurrence.
      goTo(now() - 3 * dayMs)
      rearm()
      await work()
    }

    const occurrencesOf = (id: string) => services.office.planner.occurrenceStore.list(id, 1000).reverse()
    for (const [id, times] of [...expected, [todo, days] as const]) {
      expect(occurrencesOf(id).map(it => it.scheduledAt)).toEqual(times)
    }
    const all = [...expected.keys()].flatMap(occurrencesOf)
    // No other state may be left, such as a pending one, and each of these three must have come
    // up.
    expect(new Set(all.map(({ state }) => state))).toEqual(new Set(['success', 'skipped', 'expired']))
    // Both lists are sorted but keep duplicates, so a run delivered twice fails here just as a
    // lost one does.
    expect(carriedOut.sort()).toEqual(all.flatMap(it => (it.state === 'success' ? it.runId : [])).sort())
    expect(occurrencesOf(todo).filter(it => it.runId)).toEqual([])
  },
  240_000,
)
