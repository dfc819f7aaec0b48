/*
 * Builds the fields for when a plan runs: its trigger, its times, an optional window and the
 * condition to wait for. The trigger decides which groups are shown: times for all but `event`,
 * the condition for all but `time`. Every change goes through `rescheduled`, which returns the
 * whole schedule with a few settings replaced. Changes that make the session policy invalid patch
 * that as well, and the fields for a condition's source are borrowed from the place fields.
 */
import {
  type CloudPlanCondition,
  type CloudPlanConfig,
  type CloudPlanSchedule,
  newSessionPolicy,
  type PlanTarget,
} from '../../../common/plans/index.ts'
import { type ConfigPatch, choice, type EditorField, when } from './field-kinds.ts'
import { computerField, projectField, sessionField } from './place-fields.ts'

/**
 * The starting point of each new condition: it needs no source, session or path, so it is complete
 * without further input.
 */
const byConfirmation: CloudPlanCondition = { predicate: 'confirmed', source: null, session_id: null, path: null }

/**
 * The copy is made from the plan the fields were built for. Applying a patch from an older list
 * would bring back its old schedule.
 */
function rescheduled({ schedule }: CloudPlanConfig, patch: Partial<CloudPlanSchedule>): ConfigPatch {
  return { schedule: { ...schedule, ...patch } }
}

/**
 * The arguments of `when` are evaluated even if its condition is false. The functions that build
 * fields therefore run for every plan and have to cope with dates and times that are null.
 */
export function scheduleFields(config: CloudPlanConfig): EditorField[] {
  const { trigger, time_zone, mode } = config.schedule
  return [
    triggerField(config),
    {
      kind: 'text',
      label: '时区',
      value: time_zone,
      maxLength: 100,
      required: true,
      // A copied name often brings a blank, which nobody sees in the field.
      change: zone => rescheduled(config, { time_zone: zone.trim() }),
    },
    ...when(trigger !== 'event', ...timeFields(config), ...when(mode === 'window', ...windowFields(config))),
  ]
}

function triggerField(config: CloudPlanConfig): EditorField {
  const { type, schedule, session_policy } = config
  return choice({
    label: '触发方式',
    value: schedule.trigger,
    choices: [
      ['time', '到时间执行'],
      ...when(
        type === 'agent',
        ...([
          ['event', '条件满足后执行'],
          ['both', '时间与条件都满足'],
        ] as const),
      ),
    ],
    // A new trigger starts with a fresh condition, or none for `time`, and always leaves the
    // window. Even going from `event` to `both` resets the condition to a confirmation.
    change: trigger => ({
      ...rescheduled(config, { trigger, condition: trigger === 'time' ? null : byConfirmation, mode: 'point' }),
      // The window is gone, and the field of the session has no choice left that would show this policy.
      ...(session_policy.mode === 'new_per_window' ? { session_policy: newSessionPolicy('point') } : {}),
    }),
  })
}

function timeFields(config: CloudPlanConfig): EditorField[] {
  // Date and time may be null, which an input shows as an empty string; an emptied input is stored
  // as null again. They are required for an agent plan, while a to-do may do without. The time is
  // cut to hours and minutes, so `09:30:00` shows as `09:30`.
  const { start_date, local_time, repeat, mode } = config.schedule
  const isForAgent = config.type === 'agent'
  return [
    {
      kind: 'date',
      label: '日期',
      value: start_date ?? '',
      required: isForAgent,
      change: day => rescheduled(config, { start_date: day || null }),
    },
    {
      kind: 'time',
      label: '时间',
      value: local_time?.slice(0, 5) ?? '',
      required: isForAgent,
      change: time => rescheduled(config, { local_time: time || null }),
    },
    choice({
      label: '重复',
      value: repeat,
      choices: [
        ['once', '不重复'],
        ['daily', '每天'],
        ['workdays', '工作日'],
        ['weekly', '每周'],
      ],
      disabled: mode === 'window',
      change: repeat => rescheduled(config, { repeat }),
    }),
    ...when(
      isForAgent,
      choice({
        label: '执行方式',
        value: mode,
        choices: [
          ['point', '执行一次'],
          ['window', '时间窗口内分次执行'],
        ],
        // A window does not repeat, so `repeat` goes back to `once` and its field is disabled. The
        // session policy follows the mode in both directions, because `new_per_window` is only
        // offered within a window.
        change: mode => ({ ...rescheduled(config, { mode, repeat: 'once' }), session_policy: newSessionPolicy(mode) }),
      }),
    ),
  ]
}

/**
 * End date and end time are always required here, as these fields are shown only for a window.
 */
function windowFields(config: CloudPlanConfig): EditorField[] {
  const { end_date, end_time, interval_minutes } = config.schedule
  return [
    {
      kind: 'date',
      label: '结束日期',
      value: end_date ?? '',
      required: true,
      change: day => rescheduled(config, { end_date: day || null }),
    },
    {
      kind: 'time',
      label: '结束时间',
      value: end_time?.slice(0, 5) ?? '',
      required: true,
      change: time => rescheduled(config, { end_time: time || null }),
    },
    {
      kind: 'minutes',
      label: '间隔（分钟）',
      value: interval_minutes,
      wide: true,
      change: interval_minutes => rescheduled(config, { interval_minutes }),
    },
  ]
}

export function conditionFields(config: CloudPlanConfig, computers: readonly PlanTarget[]): EditorField[] {
  if (config.schedule.trigger === 'time') return []
  // A plan that waits for a condition but has none stored is treated as waiting for confirmation.
  // The first edit then writes a complete condition.
  const condition = config.schedule.condition ?? byConfirmation
  const { predicate, source: place, session_id: sessionId, path } = condition
  const changed = (patch: Partial<CloudPlanCondition>) => rescheduled(config, { condition: { ...condition, ...patch } })
  // The session belonged to the former computer or project, so it is cleared. The path is kept,
  // since it is relative to whichever project is chosen.
  const moveTo = (source: typeof place) => changed({ source, session_id: null })
  return [
    choice({
      label: '触发条件',
      value: predicate,
      choices: [
        ['confirmed', '由我确认条件满足'],
        ['turn', '指定会话完成回复'],
        ['artifact', '指定会话产出文件'],
      ],
      wide: true,
      // Source, session and path stay when the predicate changes, so going from `turn` to
      // `artifact` asks only for the path.
      change: predicate => changed({ predicate }),
    }),
    ...when(
      predicate !== 'confirmed',
      computerField('来源电脑', { place, computers }, moveTo),
      projectField('来源项目', { place, computers }, moveTo),
      sessionField('来源会话', { place, computers, sessionId }, session_id => changed({ session_id })),
    ),
    ...when<EditorField>(predicate === 'artifact', {
      kind: 'text',
      label: '项目内文件路径',
      value: path ?? '',
      maxLength: 1024,
      placeholder: 'reports/result.md',
      required: true,
      wide: true,
      change: path => changed({ path }),
    }),
  ]
}
