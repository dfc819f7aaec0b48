/*
 * Gives the validation one bad call per row and expects the message for the first rule that it
 * breaks.
 */
import { expect, test } from 'vitest'
import { validatePlanToolArguments } from './plan-tool-arguments.ts'

/**
 * A valid base, so that a row which spreads it fails only through the field it adds.
 */
const report = { plan_id: 'p', execution_id: 'e', status: 'success', summary: '好' }
const file = { label: '报告', ref: 'report.md' }

// The tool name lacks its prefix here. In the create row with foo, the missing title is reported
// before the unknown argument.
test.each<[string, unknown, string]>([
  ['other', {}, '无效的本机计划工具参数。'],
  ['list', [], '无效的本机计划工具参数。'],
  ['list', { query: 'x'.repeat(70_000) }, '本机计划工具参数过大。'],
  ['create', { foo: 1, note: '事项' }, '缺少参数：title'],
  ['list', { foo: 1 }, '不允许的参数：foo'],
  ['list', { limit: 2.5 }, '参数不合法：limit'],
  ['list', { query: '' }, '参数不合法：query'],
  ['create', { title: '名', note: '事项', confirm: 'yes' }, '参数不合法：confirm'],
  ['record_result', { ...report, artifacts: Array(51).fill(file) }, '参数不合法：artifacts'],
  ['record_result', { ...report, artifacts: [{ ...file, path: 'a' }] }, '参数不合法：artifacts'],
  ['record_result', { ...report, metrics: { 'a b': 1 } }, '参数不合法：metrics'],
  ['record_result', { ...report, metrics: { a: {} } }, '参数不合法：metrics'],
  ['record_result', { ...report, metrics: null }, '参数不合法：metrics'],
])('%s refuses its arguments (%#)', (tool, args, message) => {
  expect(() => validatePlanToolArguments(`vrd_local_plan_${tool}`, args)).toThrow(message)
})
