import { perRevision, Store } from '../../base/index.ts'

export interface CloudTabState {
  tab: 'messages' | 'files'
  /** The path of the file that is open in the tab `files`. */
  fileName: string
}

const atFirst: CloudTabState = { tab: 'messages', fileName: '' }
const maxTargets = 32

/** Which tab and file each cloud session was left on, for the sessions where that changed last. */
export class CloudTabStates extends Store<{ byTarget: ReadonlyMap<string, CloudTabState> }> {
  constructor() {
    super({ byTarget: new Map() })
  }

  of(targetKey: string): CloudTabState {
    return this.state.byTarget.get(targetKey) ?? atFirst
  }

  update(targetKey: string, patch: Partial<CloudTabState>): void {
    const before = this.of(targetKey)
    const next = { ...before, ...patch }
    if (next.tab === before.tab && next.fileName === before.fileName) return
    const others = [...this.state.byTarget].filter(([key]) => key !== targetKey)
    this.set({ byTarget: new Map(others.slice(1 - maxTargets)).set(targetKey, next) })
  }
}

export const cloudTabsOf = perRevision(() => new CloudTabStates())
