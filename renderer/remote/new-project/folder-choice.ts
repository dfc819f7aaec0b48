/*
 * Opens the desktop's folder picker, one at a time, and hands the chosen path to a callback, while
 * the state tells views whether it is open or why it failed.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { askDesktop, Store } from '../../base/index.ts'

export class FolderChoice extends Store<{ choosing: boolean; error: string }> {
  constructor(private readonly desktop: DesktopApi) {
    super({ choosing: false, error: '' })
  }

  async choose(onChosen: (path: string) => void): Promise<void> {
    if (this.state.choosing) return
    this.set({ choosing: true, error: '' })
    const result = await askDesktop(() => this.desktop.chooseProjectDirectory(), '暂时无法选择文件夹，请重试。')
    this.set({ choosing: false, error: result.ok ? '' : result.message })
    // A result without a path, or one that comes after the store has ended, is dropped.
    if (result.ok && result.value && !this.ended) onChosen(result.value)
  }
}
