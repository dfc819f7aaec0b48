import type { WorkbenchState } from '../workbench/workbench-store.ts'

export interface PageNoticeText {
  text: string
  source: 'request' | 'connection' | 'load'
}

/** The one failure that stands above the page. What the visible conversation tells by itself isn't told twice. */
export function pageNoticeOf(
  { error, view, busy }: WorkbenchState,
  connectionError: string | undefined,
  conversationVisible: boolean,
): PageNoticeText | undefined {
  const told = conversationVisible ? [view?.state?.error, ...(view?.composer.items ?? []).map(item => item.error)] : []
  // Gone while the session is opened once more: a notice that was dismissed only comes back as a new one.
  const loadError = busy ? undefined : view?.sessionLoadError
  const text = [error, connectionError, loadError].find(one => one && !told.includes(one))
  if (!text) return undefined
  if (text === connectionError) return { text, source: 'connection' }
  return { text, source: text === loadError ? 'load' : 'request' }
}
