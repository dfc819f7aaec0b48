import { type BrowserTaskRecord, isBrowsableUrl, type StoredTab, startTabTitle } from '../../../common/browser/index.ts'

export const untitledTabTitle = '新标签'

/** Without an address, a start tab. */
export function newStoredTab(id: string, url?: string): StoredTab {
  return url
    ? { id, kind: 'website', url, title: untitledTabTitle }
    : { id, kind: 'start', url: '', title: startTabTitle }
}

/** Keeps of a stored record what may be shown. The result has at least one tab, and one of them is active. */
export function restoreTaskRecord(stored: BrowserTaskRecord | undefined, newId: () => string): BrowserTaskRecord {
  const tabs = keepUsable(stored?.tabs)
  const first = tabs[0] ?? newStoredTab(newId())
  const active = tabs.find(({ id }) => id === stored?.activeId) ?? first
  return { tabs: [first, ...tabs.slice(1)], activeId: active.id, closed: keepUsable(stored?.closed) }
}

function keepUsable(tabs: StoredTab[] = []): StoredTab[] {
  return tabs
    .filter(({ kind, url }) => kind === 'start' || isBrowsableUrl(url))
    .map(tab => ({ ...tab, kind: tab.kind === 'start' ? 'start' : 'website' }))
}
