/*
 * Takes the scheduler through 365 simulated days in three time zones and compares what started
 * with what the calendar calls for. Plans of seven kinds share one time of day, while lateness and
 * restarts come from a seeded random source. Each day's starts are checked in order, and the
 * stored run counts are checked at the end.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { type LocalPlan, planDayKey } from '../../../common/plans/index.ts'
import { aLocalPlan } from '../../../common/plans/plans.fixture.ts'
import { seededRandom } from '../../../tests/support/random.ts'
import type { PlanDrafts } from '../local/plan-workspace.ts'
import { someLocalPlans } from '../local-plans.fixture.ts'

/** A real store would sync the disk some ten thousand times. Histories are dropped, since they only slow the year. */
function memoryDrafts(): PlanDrafts {
  let stored: unknown = null
  const changePlans: PlanDrafts['changePlans'] = async update => {
    const { value, result } = update(stored)
    // An update without a value leaves the store as it is. The trip through JSON detaches the
    // stored copy from the written object and drops undefined fields, as a file would.
    if (value) stored = JSON.parse(JSON.stringify(value, (name, it) => (name === 'executionHistory' ? [] : it)))
    return result
  }
  return { changePlans, action: async () => stored, onPlansChange: () => () => {} } as unknown as PlanDrafts
}

/**
 * By plan id: the fields that differ from the fixture, and whether the plan is due on a day.
 * Sunday is 0 and Saturday 6, so the remainder by 6 is zero on just those two.
 */
const kinds: Record<string, [Partial<LocalPlan>, (day: Date) => boolean]> = {
  daily: [{}, () => true],
  workdays: [{ repeat: 'workdays' }, day => day.getDay() % 6 !== 0],
  weekly: [{ repeat: 'weekly' }, day => day.getDay() === 1],
  once: [{ repeat: 'once', date: '2025-07-01' }, day => planDayKey(day) === '2025-07-01'],
  window: [{ scheduleMode: 'window' }, () => true],
  both: [{ trigger: 'both', predicate: 'turn', source: 'other' }, () => true],
  event: [{ trigger: 'event', predicate: 'turn', source: 'other' }, () => true],
}

test.each(['Asia/Shanghai', 'Europe/Berlin', 'America/New_York'])(
  'in a year in %s each occurrence runs once, and a missed one leaves no trace',
  async zone => {
    vi.stubEnv('TZ', zone)
    onTestFinished(() => void vi.unstubAllEnvs())
    expect(Intl.DateTimeFormat().resolvedOptions().timeZone).toBe(zone)
    // Half past two is skipped or repeated when the clocks change.
    const plans = Object.entries(kinds).map(([id, [fields]]) => aLocalPlan({ id, title: id, time: '02:30', ...fields }))
    const { tickAt, endTurn, restart, started, failures, service, world } = await someLocalPlans([], {
      drafts: memoryDrafts(),
    })
    world.now = 0
    await service().writeWorkspaceDraft({ plans }, 'ada')
    // Shanghai and Berlin both have 13 letters and signs, so they get the same sequence; New York
    // has 16.
    const random = seededRandom(zone.length)
    const expected: string[] = []

    for (let index = 0; index < 365; index++) {
      // Months count from zero, so this begins on Monday, 3 March 2025, and larger day numbers
      // roll over into the next months.
      const due = new Date(2025, 2, 3 + index, 2, 30)
      const before = started.length
      // Half of the entries are on time. A random 0.7 gives index 4, which is 40 minutes late.
      const lateMinutes = [0, 0, 0, 10, 40, 300][Math.floor(random() * 6)] ?? 0
      const wokeAt = due.getTime() + lateMinutes * 60_000
      await tickAt(wokeAt)
      await endTurn('other')
      if (random() < 0.3) await restart()
      for (let count = before; count < started.length; count++) await endTurn(`session-${count + 1}`)
      // The clock goes back an hour and forward again. A second start of the same occurrence would
      // show up in the comparison below.
      if (lateMinutes === 0) {
        for (const time of [wokeAt - 3_600_000, wokeAt]) await tickAt(time)
      }

      // At 10 minutes late all due plans run, at 40 only the window and the event, and at 300 only
      // the event.
      const isInTime = (id: string) => id === 'event' || lateMinutes <= (id === 'window' ? 59 : 15)
      const ids = Object.keys(kinds).filter(id => kinds[id]?.[1](due) && isInTime(id))
      expect(
        started.slice(before).map(({ title }) => title),
        planDayKey(due),
      ).toEqual(ids)
      expected.push(...ids)
    }
    const { items } = await service().list({}, 'ada')
    expect(items.map(({ runCount = 0 }) => runCount)).toEqual(
      items.map(({ id }) => expected.filter(it => it === id).length),
    )
    expect(items.filter(it => it.lastRunStatus === 'running')).toEqual([])
    expect(failures).toEqual([])
  },
  120_000,
)
