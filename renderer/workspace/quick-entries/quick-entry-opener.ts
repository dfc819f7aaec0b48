import { projectKeyOf } from '../../../common/projects/index.ts'
import type { BrowserTaskControlRequest } from '../../../common/workbench/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { type Navigation, Store } from '../../base/index.ts'
import type { QuickSessionEntry } from './select-quick-entries.ts'

interface OpenerDependencies {
  navigation: Pick<Navigation, 'navigate' | 'requestLeave'>
  sendControl: (request: BrowserTaskControlRequest) => Promise<unknown>
}

/** Opens the session of a quick entry, one at a time. */
export class QuickEntryOpener extends Store<{ opening: boolean; error: string }> {
  constructor(private readonly dependencies: OpenerDependencies) {
    super({ opening: false, error: '' })
  }

  /** `identity` is that of the task overview in which the entry stands. */
  async open(entry: QuickSessionEntry, identity: string): Promise<void> {
    if (this.state.opening) return
    this.set({ opening: true, error: '' })
    try {
      await (entry.isTask ? this.openTask(entry.target.sessionId, identity) : this.openPin(entry))
      this.set({ opening: false })
    } catch {
      this.set({ opening: false, error: '暂时无法打开会话，请稍后重试。' })
    }
  }

  private async openTask(taskId: string, identity: string): Promise<void> {
    const { navigation, sendControl } = this.dependencies
    if ((await navigation.requestLeave()) && !this.ended)
      await sendControl({ kind: 'openTask', identity, taskId, view: 'chat' })
  }

  private async openPin({ target }: QuickSessionEntry): Promise<void> {
    if (!target.projectId) return
    const workspaceRequest = {
      id: newId(),
      projectKey: projectKeyOf(target.projectId, target.computerId),
      // The overview leaves archived sessions out, so a pinned one may have become one.
      session: { id: target.sessionId, archived: null },
    }
    await this.dependencies.navigation.navigate('/workspace', { state: { workspaceRequest } })
  }
}
