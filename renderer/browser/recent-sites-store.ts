/*
 * Asks the desktop for recently visited sites when the store starts and keeps at most
 * browserRecentsLimit of them; until then, or if the request fails, the list is empty.
 */
import type { DesktopApi } from '../../common/bridge/index.ts'
import { type BrowserRecent, browserRecentsLimit } from '../../common/browser/index.ts'
import { askDesktop, Store } from '../base/index.ts'

export class RecentSitesStore extends Store<{ sites: BrowserRecent[] }> {
  constructor(private readonly desktop: Pick<DesktopApi, 'browserRecents'>) {
    super({ sites: [] })
  }

  protected override async onStart(): Promise<void> {
    const result = await askDesktop(() => this.desktop.browserRecents())
    if (result.ok) this.set({ sites: result.value.slice(0, browserRecentsLimit) })
  }
}
