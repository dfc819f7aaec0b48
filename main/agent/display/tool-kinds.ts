import type { ItemFields } from './item-text.ts'

export function isQuestionCall({ type, tool }: ItemFields): boolean {
  return type === 'dynamicToolCall' && (tool === 'request_user_input' || tool === 'request_user_input_async')
}

export function isBrowserCapture({ type, tool }: ItemFields): boolean {
  return type === 'dynamicToolCall' && tool === 'browser_capture'
}

export function isAutomationScreenshot({ type, server, tool }: ItemFields): boolean {
  return type === 'mcpToolCall' && server === 'vrd_browser' && tool === 'browser_take_screenshot'
}
