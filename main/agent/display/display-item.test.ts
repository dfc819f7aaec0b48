/*
 * Pins down what displayItem makes of runtime items, by running it on small hand-made items with
 * no mocks. The first table flattens each tool card into one string, so that title, state, status
 * and fields are compared together. The later tests look at single members of the result, and the
 * last one feeds wrongly typed members to each type to hold the promise that it never throws.
 */
import { expect, test } from 'vitest'
import { displayItem } from './display-item.ts'

/**
 * The result travels as JSON text, as in a real answer. `more` is spread last, so a case can
 * replace a default, such as success.
 */
const aCall = (tool: string, result: object = {}, more: object = {}) => ({
  id: 'turn:call',
  type: 'dynamicToolCall',
  status: 'completed',
  tool,
  success: true,
  contentItems: [{ type: 'inputText', text: JSON.stringify(result) }],
  ...more,
})

/**
 * The line break in the command shows that the card puts it on one line, as 'ls -l'.
 */
const aCommand = (more: object) => ({ type: 'commandExecution', status: 'completed', command: 'ls\n-l', ...more })
const tooLarge = { code: 'RESULT_TOO_LARGE' }

function cardOf(item: object): string {
  const { title, state, status, fields = [] } = displayItem(item).toolDisplay ?? {}
  return [title, state, status, ...fields.map(({ label, value }) => `${label}=${value}`)].join(' | ')
}

// A completed command is judged by its exit code: 0 is a success, 2 a failure, and null leaves the
// result unconfirmed, while a declined one stays declined whatever the code. The tool named
// 'constructor' shows that titles aren't found among the members that every object inherits. The
// opened address must lose its credentials, query and fragment.
test.each([
  [aCommand({ exitCode: 0 }), '执行命令 | completed | 已完成 | 命令=ls -l | 退出码=0'],
  [aCommand({ exitCode: 2 }), '执行命令 | failed | 执行失败 | 命令=ls -l | 退出码=2'],
  [aCommand({ exitCode: null }), '执行命令 | unknown | 已结束，结果未确认 | 命令=ls -l'],
  [aCommand({ status: 'inProgress' }), '执行命令 | running | 执行中 | 命令=ls -l'],
  [aCommand({ status: 'declined', exitCode: 1 }), '执行命令 | interrupted | 已拒绝 | 命令=ls -l | 退出码=1'],
  [aCall('constructor'), '工具调用 | completed | 已完成 | 工具=constructor'],
  [
    { type: 'mcpToolCall', status: 'completed', tool: 'blast', server: 'lab', result: { isError: true } },
    '扩展工具调用 | failed | 执行失败 | 工具=blast | 服务=lab',
  ],
  [aCall('vrd_cloud_drive_read', tooLarge), '读取云盘文件 | failed | 结果超过读取上限 | 错误码=RESULT_TOO_LARGE'],
  [aCall('vrd_local_plan_list', tooLarge), '查看智能体计划 | failed | 结果超过读取上限 | 错误码=RESULT_TOO_LARGE'],
  [aCall('vrd_sandbox_submit_job', tooLarge), '提交沙盒任务 | failed | 结果超过读取上限 | 错误码=RESULT_TOO_LARGE'],
  [aCall('vrd_sandbox_submit_job', { status: 'queued' }), '提交沙盒任务 | completed | 提交已完成 | 任务状态=排队中'],
  [
    aCall('vrd_web_search', { operation: 'vrd_web_search', data: { sources: [] } }, { arguments: { query: 'p53' } }),
    '搜索网页 | completed | 已完成 | 搜索词=p53 | 来源=0',
  ],
  [aCall('vrd_web_fetch', { ok: false, error: { code: 'GONE' } }), '读取网页 | failed | 执行失败 | 错误码=GONE'],
  [
    aCall('browser_act', { status: 'dispatched' }, { arguments: { action: 'scroll' } }),
    '滚动网页 | unknown | 操作已发出，效果待确认',
  ],
  [
    aCall('browser_open', {}, { arguments: { url: 'https://me:pw@a.example/b?token=1#c' } }),
    '打开网页 | completed | 已完成 | 网页=https://a.example/b',
  ],
  [
    aCall('vrd_local_plan_create', { requiresConfirmation: true }, { arguments: { title: '复核', time: '09:00' } }),
    '创建智能体计划 | waiting | 等待你确认创建 | 计划=复核 | 时间=09:00',
  ],
  [
    { type: 'subAgentActivity', kind: 'started', agentPath: '/root/qc/' },
    '启动子智能体 | completed | 活动已记录 | 智能体=qc | 活动=启动子智能体 | 任务路径=/root/qc/ | 会话标识=未记录',
  ],
])('card %#: %j', (item, card) => {
  expect(cardOf(item)).toBe(card)
})

// A browser capture is shown only if its arguments ask for it, while an automation screenshot is
// shown by default. A failed capture, or the same tool name from another server, keeps its own
// type and has no imageView, hence the undefined.
test.each([
  [aCall('browser_capture'), 'imageView', false],
  [aCall('browser_capture', {}, { arguments: { show: true } }), 'imageView', true],
  [aCall('browser_capture', {}, { success: false }), 'dynamicToolCall', undefined],
  [{ type: 'mcpToolCall', server: 'vrd_browser', tool: 'browser_take_screenshot' }, 'imageView', true],
  [{ type: 'mcpToolCall', server: 'other', tool: 'browser_take_screenshot' }, 'mcpToolCall', undefined],
])('only a screenshot that was taken is a picture: %#', (item, type, show) => {
  const shown = displayItem(item)
  expect(shown.type).toBe(type)
  expect(shown.imageView?.show).toBe(show)
})

// The time is the first 12 hex digits: 018f0000 and 0001 join to 0x018f00000001. A version 4 id
// holds no time, and a time of zero counts as none.
test.each([
  ['turn:018f0000-0001-7000-8000-000000000000', 0x018f00000001],
  ['turn:018f0000-0001-4000-8000-000000000000', undefined],
  ['turn:00000000-0000-7000-8000-000000000000', undefined],
])('the message %s was sent at %s', (id, sentAt) => {
  expect(displayItem({ id, type: 'userMessage' }).sentAt).toBe(sentAt)
})

test('a question keeps what it asked and what was answered', () => {
  const { type, detail = '' } = displayItem(aCall('request_user_input', { a: 1 }, { arguments: { questions: [] } }))
  expect(type).toBe('hitl')
  // The result stays the text that was received, so it is JSON within JSON and isn't parsed again
  // here.
  expect(JSON.parse(detail)).toEqual({ input: { questions: [] }, result: '{"a":1}' })
})

// In the first case the repeated path counts once, which leaves two. The others each have one bad
// path: relative, with '..', or ending in another name than the entry gives. That voids the whole
// list.
test.each([
  [['/p/a.csv', 'C:\\p\\a.csv', '/p/a.csv'], 2],
  [['/p/a.csv', 'p/a.csv'], undefined],
  [['/p/../a.csv'], undefined],
  [['/p/b.csv'], undefined],
])('of the deliverables %j, %s are shown', (paths, count) => {
  const files = paths.map(path => ({ path, name: 'a.csv' }))
  expect(displayItem(aCall('report_deliverables', { files })).deliverables?.length).toBe(count)
})

test('a call to sub-agents is summed up where the runtime recorded nothing', () => {
  // Null arguments and results stand for nothing recorded. The input can still be summed up from
  // the receiver 'child', once the number 1 is dropped from the list. The output has no agent
  // states to go by, so it is missing.
  const call = { type: 'collabAgentToolCall', tool: 'wait', status: 'inProgress', arguments: null, result: null }
  expect(displayItem({ ...call, receiverThreadIds: ['child', 1] }).collabToolCall).toMatchObject({
    pending: true,
    receiverThreadIds: ['child'],
    input: { source: 'summary' },
    output: { source: 'missing' },
  })
})

test('reasoning shows its summary until there is content, and its parts share one budget', () => {
  // Content of blanks only counts as no content yet.
  expect(displayItem({ type: 'reasoning', content: [' '], summary: ['a', 'b'] }).text).toBe('a\nb')
  // The parts are cut in order against a budget of 200,000: the first takes 150,000, the second
  // the remaining 50,000, and the third stays in the list as an empty text.
  const { reasoning } = displayItem({ type: 'reasoning', content: Array(3).fill('x'.repeat(150_000)) })
  expect(reasoning?.content.map(part => part.length)).toEqual([150_000, 50_000, 0])
})

test('no member of the wrong kind makes it throw', () => {
  const types = 'userMessage agentMessage reasoning commandExecution fileChange dynamicToolCall mcpToolCall webSearch'
  const members = 'id text content changes arguments contentItems result action results agentsStates questions path'
  // The type 'new' is unknown to displayItem and covers its default branch.
  for (const type of [...types.split(' '), 'imageView', 'collabAgentToolCall', 'subAgentActivity', 'new']) {
    for (const odd of [null, 1, 'x', [null], {}]) {
      // All members get the same odd value at once. The type and the tool stay valid, so that each
      // item reaches the branch for its type.
      const item = { ...Object.fromEntries(members.split(' ').map(name => [name, odd])), type, tool: 'browser_act' }
      expect(displayItem(item).text).toBeTypeOf('string')
    }
  }
})
