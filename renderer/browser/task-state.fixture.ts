/*
 * Builds a complete sample task state; given fields replace the defaults whole, so a caller that
 * passes other tabs should pass a matching activeId too.
 */
import type { BrowserTaskState } from '../../common/browser/index.ts'

/** With one website tab, which is active. */
export function aTaskState(fields: Partial<BrowserTaskState> = {}): BrowserTaskState {
  const page = { loading: false, back: false, forward: false, revision: 1, zoom: 1, suspended: false }
  return {
    ownerEpoch: 'epoch',
    taskId: 'task',
    control: 'idle',
    activeId: 'tab',
    canRestore: false,
    tabs: [{ id: 'tab', kind: 'website', url: 'https://a.org/', title: '甲', ...page }],
    downloads: [],
    ...fields,
  }
}
