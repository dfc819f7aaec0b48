/*
 * Fills an account with example plans by turning a short table into complete configs, dated
 * relative to the current day, and creating them through the planner like any other plan. Calling
 * it twice would add them twice, as nothing here looks for existing ones.
 */
import { Temporal } from 'temporal-polyfill'
import type { PlanConfig, Schedule } from './config/plan-config.ts'
import type { Planner } from './planner.ts'

interface SamplePlan extends Pick<PlanConfig, 'title' | 'note'> {
  inDays: number
  time: string
  repeat?: Schedule['repeat']
  isForAgent?: true
}

const samples: SamplePlan[] = [
  { title: '订购 qPCR 引物', note: 'oxrA 和两个内参基因，各 2 OD。', inDays: -1, time: '16:00' },
  { title: '传代 HEK293T 细胞', note: '1:6 传代，留一瓶备用。', inDays: 0, time: '14:30' },
  { title: '组会汇报生长曲线', note: '带上三次重复的原始数据。', inDays: 1, time: '10:00' },
  { title: '每周汇总实验表格', note: '分析表格', inDays: 0, time: '09:00', repeat: 'weekly', isForAgent: true },
]

/** Three to-dos around today, and an agent plan that is only a draft, so that nothing starts unasked. */
export function addPlanSamples({ planner, now }: { planner: Planner; now(): number }, accountId: number): void {
  // This is the time zone of the machine that runs the service, not one chosen by the account.
  const timeZone = Temporal.Now.timeZoneId()
  // The zone has to be applied before the date is taken: 20:00 UTC on 6 January is already the 7th
  // at UTC+8.
  const today = Temporal.Instant.fromEpochMilliseconds(now()).toZonedDateTimeISO(timeZone).toPlainDate()
  for (const { title, note, inDays, time, repeat = 'once', isForAgent } of samples) {
    // No sample has an execution target. An active agent plan would be refused for that, while a
    // draft is accepted.
    planner.plans.create(accountId, {
      title,
      type: isForAgent ? 'agent' : 'human',
      note,
      status: isForAgent ? 'draft' : 'active',
      schedule: {
        trigger: 'time',
        mode: 'point',
        start_date: today.add({ days: inDays }).toString(),
        local_time: time,
        end_date: null,
        end_time: null,
        time_zone: timeZone,
        repeat,
        interval_minutes: 5,
        max_wait_minutes: 15,
        condition: null,
      },
      execution_target: null,
      session_policy: { mode: 'new_per_occurrence', session_id: null },
      effort: 'medium',
      permission: 'workspace',
      result_required: true,
      max_run_minutes: 60,
      cloud_start_policy: 'manual',
      stop_after_run: false,
      billing_consent: null,
      associations: [],
    })
  }
}
