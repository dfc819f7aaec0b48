import type { ItemFields } from './item-text.ts'

const browserToolNames = new Set<unknown>([
  ...['browser_tabs', 'browser_capture', 'browser_act', 'browser_wait', 'browser_files', 'browser_resume'],
  ...['workspace_show', 'research_directory'],
])

/** Of the desktop's own browser tools, not those of the automation server. */
export function isBrowserToolName(name: unknown): boolean {
  return browserToolNames.has(name)
}

export function isQuestionCall({ type, tool }: ItemFields): boolean {
  return type === 'dynamicToolCall' && (tool === 'request_user_input' || tool === 'request_user_input_async')
}

export function isBrowserCapture({ type, tool }: ItemFields): boolean {
  return type === 'dynamicToolCall' && tool === 'browser_capture'
}

export function isAutomationScreenshot({ type, server, tool }: ItemFields): boolean {
  return type === 'mcpToolCall' && server === 'vrd_browser' && tool === 'browser_take_screenshot'
}
