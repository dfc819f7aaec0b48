import { fieldsOf } from '../../../lib/pure/records.ts'
import { clipItemText, type ItemFields, isNonBlank, listOf, prettyJson } from './item-text.ts'

/** What unfolds under a search that the model's provider made itself. */
export function webSearchText(item: ItemFields): string {
  const action = fieldsOf(item.action)
  const queries = new Set([item.query, action.query, ...listOf(action.queries)].filter(isNonBlank))
  const results = listOf(item.results).map(result => (typeof result === 'string' ? result : prettyJson(result)))
  return [
    ...[...queries].map(query => `搜索：${query}`),
    ...pageLines(action),
    ...(results.length > 0 ? ['搜索结果：', ...results] : ['此记录未返回搜索结果内容。']),
  ].join('\n')
}

function pageLines({ type, url, pattern }: ItemFields): string[] {
  const address = clipItemText(url) || '未提供地址'
  if (type === 'openPage') return [`打开网页：${address}`]
  return type === 'findInPage' ? [`页内查找：${clipItemText(pattern) || '未提供关键词'}`, `网页：${address}`] : []
}
