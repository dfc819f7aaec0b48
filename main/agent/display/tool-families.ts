import type { ToolDisplay } from '../../../common/conversation/index.ts'
import { fieldsOf, lookUp } from '../../../lib/pure/records.ts'
import type { ItemFields } from './item-text.ts'
import { browserActionTitles, resultStatusLabels, workspacePageLabels } from './titles.ts'

export type CardState = Pick<ToolDisplay, 'state' | 'status'>

export interface ToolCall {
  tool: string
  args: ItemFields
  result: ItemFields
}

/** What a family of tools adds to the card. */
export interface FamilyCard {
  title?: string
  /** By label, in the order shown. What is neither text nor number is left out. */
  fields: Record<string, unknown>
  /** Says more exactly how a call ended that the runtime reports as completed. */
  outcome?: CardState
}

const families: [prefix: string, describe: (call: ToolCall) => FamilyCard][] = [
  ['vrd_web_', webCard],
  ['browser_', browserCard],
  ['workspace_show', ({ args }) => ({ fields: { 页面: lookUp(workspacePageLabels, args.view) } })],
  ['vrd_local_plan_', planCard],
  ['vrd_cloud_drive_', driveCard],
  ['vrd_sandbox_', sandboxCard],
  ['report_deliverables', ({ result }) => ({ fields: { 交付文件数量: countOf(result.files) } })],
]

export function familyCardOf(call: ToolCall): FamilyCard {
  return families.find(([prefix]) => call.tool.startsWith(prefix))?.[1](call) ?? { fields: {} }
}

function webCard(call: ToolCall): FamilyCard {
  const { sources, truncated } = dataOf(call)
  return {
    fields: {
      [call.tool === 'vrd_web_search' ? '搜索词' : '网页']: call.args.query ?? call.args.url,
      来源: countOf(sources),
      内容: truncated === true && '正文已截断',
    },
  }
}

function browserCard(call: ToolCall): FamilyCard {
  const { tool, args } = call
  const data = dataOf(call)
  const takesAction = ['browser_tabs', 'browser_act', 'browser_files'].includes(tool)
  return {
    title: takesAction ? lookUp(browserActionTitles, args.action) : undefined,
    fields: {
      网页: ['browser_open', 'browser_navigate'].includes(tool) && shownAddress(args.url),
      标签数量: countOf(data.tabs),
      下载数量: countOf(data.downloads),
      读取字符数: tool === 'browser_read' && typeof data.text === 'string' && data.text.length,
    },
    outcome: browserOutcome(tool, data),
  }
}

function browserOutcome(tool: string, { status, input_delivery, satisfied }: ItemFields): CardState | undefined {
  if (status === 'awaiting_user') return { state: 'waiting', status: '等待你操作' }
  if (status === 'dispatched') return { state: 'unknown', status: '操作已发出，效果待确认' }
  if (input_delivery === 'unconfirmed') return { state: 'unknown', status: '操作结果未确认' }
  return tool === 'browser_wait' && satisfied === true ? { state: 'completed', status: '等待条件已满足' } : undefined
}

/** Without query and fragment, which may hold a token. */
function shownAddress(url: unknown): string | undefined {
  if (typeof url !== 'string' || !URL.canParse(url)) return undefined
  const { protocol, origin, pathname } = new URL(url)
  return protocol === 'http:' || protocol === 'https:' ? origin + pathname : undefined
}

function planCard({ tool, args, result }: ToolCall): FamilyCard {
  const plan = fieldsOf(result.plan)
  const title = { 计划: plan.title ?? result.title ?? args.title }
  const count = { 计划数量: countOf(result.items) }
  if (tool === 'vrd_local_plan_create') {
    return {
      fields: { ...title, 日期: plan.date ?? args.date, 时间: plan.time ?? args.time, ...count },
      outcome: result.requiresConfirmation === true ? { state: 'waiting', status: '等待你确认创建' } : undefined,
    }
  }
  if (tool === 'vrd_local_plan_record_result') {
    const recorded = { 计划结果: statusLabel(result), 摘要: result.summary, 产物数量: result.artifactCount }
    return {
      fields: { ...title, ...recorded, ...count },
      outcome: typeof result.id === 'string' ? { state: 'completed', status: '结果已回填' } : undefined,
    }
  }
  return { fields: { ...title, ...count } }
}

function driveCard({ result }: ToolCall): FamilyCard {
  return {
    fields: {
      文件: result.name,
      项目数量: countOf(result.items),
      文件数量: result.file_count,
      '大小（字节）': result.total_bytes ?? result.size_bytes,
      范围: result.truncated === true && '返回部分内容',
    },
  }
}

function sandboxCard({ tool, args, result }: ToolCall): FamilyCard {
  return {
    fields: {
      应用: args.appId,
      任务: result.name ?? args.jobId,
      文件: result.path ?? args.path,
      任务状态: statusLabel(result),
      应用数量: countOf(result.apps),
      产物数量: countOf(result.artifacts),
      '大小（字节）': result.size,
    },
    outcome: tool === 'vrd_sandbox_submit_job' ? { state: 'completed', status: '提交已完成' } : undefined,
  }
}

/** Web and browser tools may wrap their result in an envelope that names the operation. */
function dataOf({ tool, result }: ToolCall): ItemFields {
  return result.operation === tool ? fieldsOf(result.data) : result
}

function countOf(list: unknown): number | undefined {
  return Array.isArray(list) ? list.length : undefined
}

function statusLabel({ status }: ItemFields): unknown {
  return lookUp(resultStatusLabels, status) ?? status
}
