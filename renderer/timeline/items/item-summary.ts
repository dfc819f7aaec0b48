/*
 * Derives what a timeline item shows in brief: its title, a short excerpt, whether it starts open
 * and whether it is still running. These are pure functions of the item, apart from the streaming
 * flag that the caller passes in.
 */
import type { DisplayItem } from '../../../common/conversation/index.ts'

/** The main process cuts an item's texts here. */
export const longestDetail = 200_000
const excerptLength = 90

const titlesByType = new Map([
  ['imageView', '图片'],
  ['webSearch', '网页搜索'],
  ['commandExecution', '命令执行'],
  ['fileChange', '文件修改操作'],
  ['mcpToolCall', '工具调用'],
  ['dynamicToolCall', '工具调用'],
])

const hasText = (text = '') => /\S/.test(text)

export function itemTitle(item: DisplayItem): string {
  if (item.toolDisplay?.title) return item.toolDisplay.title
  if (item.type !== 'reasoning') return titlesByType.get(item.type) ?? item.type
  if (item.reasoning?.content.some(hasText)) return '思考过程'
  return hasText(item.text) ? '思考摘要' : '思考'
}

/**
 * The text is cut to 90 characters before it is split, so a very long one isn't split whole. A
 * text that begins with a line break gives an empty excerpt.
 */
export function itemExcerpt(item: DisplayItem): string {
  const [firstLine = ''] = (excerptSource(item) ?? '').slice(0, excerptLength).split('\n')
  return firstLine
}

/**
 * An image keeps its name even when its tool display has no fields; other items with such a
 * display have no excerpt.
 */
function excerptSource({ type, text, detail, toolDisplay, imageView }: DisplayItem): string | undefined {
  const firstField = toolDisplay?.fields[0]
  if (firstField) return firstField.value
  if (type === 'imageView') return imageView?.name
  if (toolDisplay) return undefined
  return type === 'commandExecution' ? detail : text
}

/**
 * Only an explicit `false` keeps an image closed; a missing `imageView` leaves it open.
 */
export function isOpenByDefault({ type, imageView }: DisplayItem): boolean {
  return type === 'fileChange' || (type === 'imageView' && imageView?.show !== false)
}

/**
 * Any status but the three final ones counts as running, though only while streaming.
 */
export function isInProgress({ status }: DisplayItem, streaming = false): boolean {
  return streaming && !['completed', 'failed', 'interrupted'].includes(status)
}

/** What stands in place of reasoning that has no text. Nothing for any other item. */
export function emptyReasoningText(item: DisplayItem, streaming?: boolean): string | undefined {
  if (item.type !== 'reasoning' || hasText(item.text) || hasText(item.detail)) return undefined
  if (isInProgress(item, streaming)) return '正在思考…'
  if (item.status === 'failed') return '思考内容未能完成'
  return item.status === 'interrupted' ? '已停止，未返回思考内容' : '本次未返回可展示的思考内容'
}
