/*
 * Checks the list of editor fields by filling it in as a user would. Each case starts from the
 * fixture's plan, sets fields by their visible label, and applies the patch that each field
 * returns. The cases then look at which labels are shown, at what the resulting plan holds, or at
 * the choices that are offered. As fields appear in answer to earlier ones, the order of the
 * entries matters.
 */
import { expect, test } from 'vitest'
import type { CloudPlanConfig } from '../../../common/plans/index.ts'
import { aPlanConfig, aPlanTarget } from '../../../common/plans/plans.fixture.ts'
import { editorFields } from './editor-fields.ts'

const consent = { billing_rules_version: 'r1', tariff_version: 3 }
const targets = [
  aPlanTarget({
    projects: [{ id: 'lab' }, { id: 'old', archived: true }],
    sessions: [
      { id: 'own', project_id: 'lab' },
      { id: 'put-away', project_id: 'lab', archived: true },
      { id: 'elsewhere', project_id: 'old' },
    ],
  }),
  aPlanTarget({ kind: 'cloud_computer', id: 'cloud', billing: { ...consent, label: '每小时 2 元' } }),
]

type Entries = Record<string, string | boolean>

/**
 * The fields are computed afresh from the given plan, so the field found carries that plan's
 * values in its `change`. One kept from an earlier plan would spread an outdated schedule.
 */
const fieldOf = (config: CloudPlanConfig, label: string) => editorFields(config, targets).find(it => it.label === label)

/** A to-do, after the user has filled these fields in turn. */
function after(...rounds: Entries[]): CloudPlanConfig {
  let config = aPlanConfig()
  // Entries run in the order they are written, round by round. One object can hold a label just
  // once, so setting the same field again, such as 执行电脑, takes a second round.
  for (const [label, value] of rounds.flatMap(Object.entries)) {
    const field = fieldOf(config, label)
    // A label that is not shown, a field without `change` or a disabled one fails the test, since
    // a user could not fill it in either.
    if (!field || !('change' in field) || field.disabled) throw new Error(`${label} can't be filled in`)
    config = { ...config, ...field.change(value as never) }
  }
  return config
}

const here = { 类型: 'agent', 执行电脑: 'desktop:node', 项目: 'lab' }
const startsCloud = { 类型: 'agent', 执行电脑: 'cloud_computer:cloud', 允许计划自动启动这台云电脑: true }
const watches = { 触发方式: 'event', 触发条件: 'artifact', 来源电脑: 'desktop:node', 来源项目: 'lab', 来源会话: 'own' }
/**
 * 重复 has to come before 执行方式: choosing the window disables it and sets `daily` back to `once`.
 */
const inWindow = { ...here, 重复: 'daily', 执行方式: 'window' }

test.each<[Entries, string]>([
  [{}, '触发方式 时区 日期 时间 重复'],
  [
    inWindow,
    '执行电脑 项目 会话 权限 思考强度 触发方式 时区 日期 时间 重复 执行方式 结束日期 结束时间 间隔（分钟） 等待电脑（分钟） 单次最长执行（分钟） 完成后必须有结果摘要',
  ],
  [
    { ...startsCloud, 会话: 'existing', ...watches },
    '执行电脑 项目 会话 选择已有会话 权限 思考强度 触发方式 时区 触发条件 来源电脑 来源项目 来源会话 项目内文件路径 等待电脑（分钟） 单次最长执行（分钟） 完成后必须有结果摘要 允许计划自动启动这台云电脑 执行或窗口结束后停止本计划启动的电脑',
  ],
])('after %j the fields are %s', (entries, labels) => {
  // Hints are left out because their labels are whole sentences, not names of inputs.
  const shown = editorFields(after(entries), targets).filter(({ kind }) => kind !== 'hint')
  expect(shown.map(({ label }) => label).join(' ')).toBe(`名称 类型 计划事项 ${labels} 关联资源（0） 保存状态`)
})

test.each<[string, Entries[], object]>([
  ['consent names the terms shown', [startsCloud], { cloud_start_policy: 'automatic', billing_consent: consent }],
  [
    'consent is not carried to another computer',
    [startsCloud, { 执行电脑: 'desktop:node' }],
    { cloud_start_policy: 'manual', billing_consent: null, execution_target: { target_id: 'node', project_id: '' } },
  ],
  [
    'a to-do keeps nothing of an agent plan',
    [startsCloud, watches, { 执行或窗口结束后停止本计划启动的电脑: true, 类型: 'human' }],
    aPlanConfig(),
  ],
  [
    'a session is not carried to another project',
    [here, { 会话: 'existing', 选择已有会话: 'own', 项目: '' }],
    { session_policy: { mode: 'new_per_occurrence', session_id: null } },
  ],
  [
    'a window happens once, in one session, on whichever computer',
    [inWindow, { 执行电脑: 'cloud_computer:cloud' }],
    { schedule: { repeat: 'once' }, session_policy: { mode: 'new_per_window' } },
  ],
  [
    'another trigger ends the window and its session',
    [inWindow, { 触发方式: 'both' }],
    {
      schedule: { mode: 'point', condition: { predicate: 'confirmed' } },
      session_policy: { mode: 'new_per_occurrence' },
    },
  ],
  ['a copied time zone loses its blanks', [{ 时区: ' Asia/Tokyo ' }], { schedule: { time_zone: 'Asia/Tokyo' } }],
  [
    'another source forgets its session, but not the path',
    [here, watches, { 项目内文件路径: 'a.md', 来源电脑: '' }],
    { schedule: { condition: { predicate: 'artifact', source: null, session_id: null, path: 'a.md' } } },
  ],
])('%s', (_, rounds, config) => {
  // Only the listed properties are compared, so a case names just what its steps should have
  // changed or kept.
  expect(after(...rounds)).toMatchObject(config)
})

test.each([
  ['项目', 'lab'],
  ['选择已有会话', 'own'],
])('%s offers nothing archived, and nothing of another project', (label, id) => {
  expect(fieldOf(after(here, { 会话: 'existing' }), label)).toMatchObject({
    choices: [
      ['', expect.anything()],
      [id, id],
    ],
  })
})
