import type { BrowserDownloadState } from '../../../common/browser/index.ts'
import type { Dialogs, GuestDownload } from '../../../shell/index.ts'
import type { BrowserTab } from '../tabs/browser-tab.ts'
import type { BrowserTask } from '../tabs/browser-task.ts'

interface ListedDownload {
  task: BrowserTask
  state: BrowserDownloadState
  /** Until it has ended. */
  running?: GuestDownload
}

interface DownloadsDependencies {
  dialogs: Pick<Dialogs, 'showSaveDialog'>
  newId(): string
  changed(task: BrowserTask): void
}

/** The user's own downloads. They stay listed until the browser closes. */
export class Downloads {
  private readonly listed: ListedDownload[] = []

  constructor(private readonly dependencies: DownloadsDependencies) {}

  /** Lists a download, and resolves to the path that the user chooses for it. */
  async take({ task, id: tabId }: BrowserTab, download: GuestDownload): Promise<string | undefined> {
    const { dialogs, newId, changed } = this.dependencies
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
    path = await dialogs.showSaveDialog({ title: '保存网站下载文件', defaultPath: name })
    return path
  }

  of(task: BrowserTask): BrowserDownloadState[] {
    return this.listed.filter(entry => entry.task === task).map(({ state }) => ({ ...state }))
  }

  cancel(which: { task?: BrowserTask; id?: string } = {}): void {
    for (const { task, state, running } of this.listed) {
      if (task === (which.task ?? task) && state.id === (which.id ?? state.id)) running?.cancel()
    }
  }
}
