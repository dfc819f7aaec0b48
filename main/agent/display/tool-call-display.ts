import type { ToolDisplay } from '../../../common/conversation/index.ts'
import { fieldsOf, isTextBetween, lookUp, matches, parseJson } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { clipItemText, type ItemFields, isPendingStatus, maxItemTextLength, oneLine } from './item-text.ts'
import { toolTitles } from './titles.ts'
import { type CardState, familyCardOf } from './tool-families.ts'

export const maxFieldLength = 240

/** These answer an oversized result as a success that holds only the code `RESULT_TOO_LARGE`. */
const sizeLimitedTools = /^vrd_(cloud_drive|local_plan|sandbox)_/

/** The card of a command or a tool call. Other items have none. */
export function toolCallDisplay(item: ItemFields): ToolDisplay | undefined {
  if (item.type === 'commandExecution') {
    const fields = cardFields({ 命令: item.command, 工作目录: item.cwd, 退出码: item.exitCode })
    return { title: '执行命令', ...stateOf(item, {}), fields }
  }
  return item.type === 'dynamicToolCall' || item.type === 'mcpToolCall' ? toolCard(item) : undefined
}

function toolCard(item: ItemFields): ToolDisplay {
  const tool = clipItemText(item.tool)
  const result = readToolResult(item)
  const reported = stateOf(item, result)
  const title = lookUp(toolTitles, tool)
  if (!title) {
    const fields = cardFields({ 工具: tool, 服务: item.server })
    return { title: item.type === 'mcpToolCall' ? '扩展工具调用' : '工具调用', ...reported, fields }
  }
  const family = familyCardOf({ tool, args: fieldsOf(item.arguments), result })
  const state = reported.state === 'completed' ? (family.outcome ?? reported) : reported
  const fields = cardFields({ ...family.fields, 错误码: state.state === 'failed' && errorCodeOf(result) })
  return { title: family.title ?? title, ...state, fields }
}

function stateOf(item: ItemFields, result: ItemFields): CardState {
  const { status, success, exitCode, tool } = item
  if (status === 'declined') return { state: 'interrupted', status: '已拒绝' }
  if (status === 'interrupted' || status === 'cancelled' || status === 'canceled') {
    return { state: 'interrupted', status: '已停止' }
  }
  if (hasFailed(item) || result.ok === false) return { state: 'failed', status: '执行失败' }
  if (isPendingStatus(status)) return { state: 'running', status: '执行中' }
  if (success === true || exitCode === 0) {
    const isOversized = result.code === 'RESULT_TOO_LARGE' && matches(tool, sizeLimitedTools)
    return isOversized ? { state: 'failed', status: '结果超过读取上限' } : { state: 'completed', status: '已完成' }
  }
  return { state: 'unknown', status: status === 'completed' ? '已结束，结果未确认' : '结果未确认' }
}

function hasFailed({ success, status, error, result, exitCode }: ItemFields): boolean {
  const exitedBadly = typeof exitCode === 'number' && exitCode !== 0
  return success === false || status === 'failed' || Boolean(error) || fieldsOf(result).isError === true || exitedBadly
}

/** The object that a tool answered with: its first text that is JSON, or else its structured result. */
function readToolResult(item: ItemFields): ItemFields {
  const result = fieldsOf(item.result)
  const content = item.contentItems ?? result.content
  if (!Array.isArray(content)) return fieldsOf(result.structuredContent ?? result)
  for (const { type, text } of content.map(fieldsOf)) {
    const isText = (type === 'inputText' || type === 'text') && isTextBetween(text, 0, maxItemTextLength)
    const parsed = isText ? parseJson(text) : undefined
    if (parsed !== undefined) return fieldsOf(parsed)
  }
  return {}
}

function errorCodeOf(result: ItemFields): string | undefined {
  const code = fieldsOf(result.error).code ?? result.code
  return matches(code, /^[A-Z][A-Z0-9_]{1,80}$/) ? code : undefined
}

function cardFields(values: Record<string, unknown>): ToolDisplay['fields'] {
  return Object.entries(values)
    .map(([label, value]) => ({ label, value: fieldText(value) }))
    .filter(({ value }) => value !== '')
}

function fieldText(value: unknown): string {
  return Number.isFinite(value) ? String(value) : cutText(oneLine(clipItemText(value)), maxFieldLength)
}
