import type { BrowserDownloadState } from '../../../common/browser/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import type { Dialogs, GuestDownload } from '../../../shell/index.ts'
import type { BrowserTab } from '../tabs/browser-tab.ts'
import type { BrowserTask } from '../tabs/browser-task.ts'

/** The dialog is modal, so a page that downloads in a loop would leave the user no moment to close its tab. */
const quietAfterRefusalMs = 5000

interface ListedDownload {
  task: BrowserTask
  state: BrowserDownloadState
  /** Until it has ended. */
  running?: GuestDownload
}

interface DownloadsDependencies {
  dialogs: Pick<Dialogs, 'showSaveDialog'>
  clock: Clock
  newId(): string
  changed(task: BrowserTask): void
}

/** The user's own downloads. They stay listed until the browser closes. */
export class Downloads {
  private readonly listed: ListedDownload[] = []
  private readonly saveDialogs = new SerialQueue()
  private readonly refusedAt = new WeakMap<BrowserTab, number>()

  constructor(private readonly dependencies: DownloadsDependencies) {}

  /** Lists a download, and resolves to the path that the user chooses for it. */
  async take(tab: BrowserTab, download: GuestDownload): Promise<string | undefined> {
    const { task, id: tabId } = tab
    const { newId, changed } = this.dependencies
    const name = download.suggestedName
    const counts = () => ({ received: download.receivedBytes, total: download.totalBytes })
    const state: BrowserDownloadState = { id: newId(), tabId, name, ...counts(), status: 'progressing', path: '' }
    const entry: ListedDownload = { task, state, running: download }
    const update = (changes?: Partial<BrowserDownloadState>) => {
      Object.assign(state, counts(), changes)
      changed(task)
    }
    let path: string | undefined
    download.events.on('progress', () => update())
    download.events.on('ended', status => {
      entry.running = undefined
      update({ status, path: (status === 'completed' && path) || '' })
    })
    this.listed.push(entry)
    update()
    path = await this.saveDialogs.run(() => entry.running && this.askForPath(tab, name))
    return path
  }

  /** What the user does in a page may be the wish to download after all. */
  noteUse(tab: BrowserTab): void {
    this.refusedAt.delete(tab)
  }

  of(task: BrowserTask): BrowserDownloadState[] {
    return this.listed.filter(entry => entry.task === task).map(({ state }) => ({ ...state }))
  }

  cancel(which: { task?: BrowserTask; id?: string } = {}): void {
    for (const { task, state, running } of this.listed) {
      if (task === (which.task ?? task) && state.id === (which.id ?? state.id)) running?.cancel()
    }
  }

  private async askForPath(tab: BrowserTab, name: string): Promise<string | undefined> {
    const { dialogs, clock } = this.dependencies
    if (Math.abs(clock.now() - (this.refusedAt.get(tab) ?? -Infinity)) < quietAfterRefusalMs) return undefined
    const path = await dialogs.showSaveDialog({ title: '保存网站下载文件', defaultPath: name })
    if (!path) this.refusedAt.set(tab, clock.now())
    return path
  }
}
