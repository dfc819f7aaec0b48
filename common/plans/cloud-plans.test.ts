import { expect, test } from 'vitest'
import { DesktopError } from '../errors/index.ts'
import {
  applySavedAnswer,
  beginPlanEdit,
  type CloudPlanSchedule,
  calendarDays,
  dedupeRunTargets,
  isConfigEdited,
  isResultEdited,
  mergeRunResults,
  planErrorMessage,
  planExecutionLabel,
  planFallsOnDay,
  planTargetLabel,
  resultEditOf,
} from './index.ts'
import { aCloudPlan, aPlanConfig, aPlanRun, aPlanTarget } from './plans.fixture.ts'

test.each([
  ['2025-03-15', 'month', '2025-02-24', '2025-04-06'],
  ['2025-09-30', 'month', '2025-09-01', '2025-10-12'],
  ['2025-03-16', 'week', '2025-03-10', '2025-03-16'],
  ['2025-03-16', 'day', '2025-03-16', '2025-03-16'],
] as const)('%s stands in the %s from %s to %s', (day, view, first, last) => {
  const days = calendarDays(day, view)
  expect(days[0]).toBe(first)
  expect(days.at(-1)).toBe(last)
})

test.each<[Partial<CloudPlanSchedule>, number[]]>([
  [{}, [5]],
  [{ repeat: 'workdays', trigger: 'both' }, [5, 6, 7]],
  [{ repeat: 'daily', trigger: 'event' }, []],
  [{ mode: 'window', end_date: '2025-03-06' }, [5, 6]],
  [{ mode: 'window' }, []],
])('a plan from Wednesday 5 March with %j falls on %j', (schedule, dates) => {
  const plan = aCloudPlan({ schedule: { start_date: '2025-03-05', ...schedule } })
  const days = calendarDays('2025-03-05', 'week').filter(day => planFallsOnDay(plan, day))
  expect(days.map(day => Number(day.slice(-2)))).toEqual(dates)
})

test('computers are offered once, and told apart when they share a name', () => {
  const absent = (id: string) => aPlanTarget({ id, state: 'offline', projects: [], plans_v1: false })
  const targets = [absent('node'), absent('forgotten'), absent('named-by-a-plan'), aPlanTarget()]
  const choices = dedupeRunTargets(targets, [null, { kind: 'desktop', target_id: 'named-by-a-plan' }])
  expect(choices.map(choice => planTargetLabel(choice, choices))).toEqual([
    '本地 · 实验台 · 在线 · node',
    '本地 · 实验台 · 离线 · named-by · 需更新',
  ])
})

test('a place that the catalogue lacks is named as unavailable', () => {
  const config = aPlanConfig({
    type: 'agent',
    execution_target: { kind: 'desktop', target_id: 'node', project_id: 'project' },
  })
  expect(planExecutionLabel(config, [aPlanTarget()])).toBe('本地 · 实验台 / 培养箱')
  expect(planExecutionLabel(config, [aPlanTarget({ kind: 'cloud_computer' })])).toBe(
    '本地 · 电脑暂不可用 / 项目暂不可用',
  )
})

test('a saved step is no longer an edit, and what was typed stays', () => {
  const run = aPlanRun({ state: 'cancelled' })
  const begun = beginPlanEdit(aCloudPlan(), [run, aPlanRun({ id: 'open', state: 'running' })])
  expect(Object.keys(begun.results ?? {})).toEqual([run.id])
  expect(mergeRunResults(begun, [run])).toBe(begun)

  const entry = { ...resultEditOf(run), summary: ' 补记 ' }
  const edited = { ...begun, config: aPlanConfig({ title: '换液' }), results: { [run.id]: entry } }
  expect(isConfigEdited(edited)).toBe(true)
  expect(isResultEdited(entry)).toBe(true)
  const saved = applySavedAnswer(edited, `/plans/${edited.id}`, aCloudPlan({ title: '换液' }, { revision: 2 }))
  expect(saved.revision).toBe(2)
  expect(isConfigEdited(saved)).toBe(false)
  const corrected = { ...run, latest_result: { status: 'success', summary: '补记' } }
  const { results = {} } = applySavedAnswer(saved, `/runs/${run.id}/results`, corrected)
  expect(Object.values(results).map(isResultEdited)).toEqual([false])
  expect(applySavedAnswer(edited, `/plans/${edited.id}/actions`, aCloudPlan())).toBe(edited)
})

test.each([
  [new DesktopError('PLANS_READ_ONLY', 'read only'), '计划暂时只读，输入已保留。'],
  [new DesktopError('constructor', '别的原因'), '别的原因'],
  [new Error(''), '连接暂时不可用，输入已保留。'],
])('%s reads as %s', (error, text) => {
  expect(planErrorMessage(error)).toBe(text)
})
