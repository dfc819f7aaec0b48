import { rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import { moveToChosenFile } from '../../lib/files/move-to-chosen-file.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import type { Browser } from '../chromium/chromium.ts'
import type { Dialogs } from '../interface/dialogs.ts'
import type { WindowHolder } from '../window/window-holder.ts'
import { words } from '../wire/words.ts'

interface PageDownloadsDependencies {
  /** Chromium writes each download here, named by its id. */
  folder: string
  dialogs: Dialogs
  holder: WindowHolder
}

/** Asks where a file goes that the main page offers through a download link. It is taken over meanwhile. */
export function savePageDownloads({ session }: Browser, { folder, dialogs, holder }: PageDownloadsDependencies): void {
  session.post('Browser.setDownloadBehavior', { behavior: 'allowAndName', downloadPath: folder, eventsEnabled: true })
  session.events.on('Browser.downloadWillBegin', download => {
    // It fails only when no dialog can be shown any more, so there is no way to tell the user.
    if (download.frameId === holder.window?.page?.session.targetId) save(download).catch(() => {})
  })

  async function save({ guid, suggestedFilename: name }: Protocol.Browser.DownloadWillBeginEvent): Promise<void> {
    const ended = deferred()
    const subscriptions = [
      session.events.on('ended', ended.resolve),
      session.events.on('Browser.downloadProgress', progress => {
        if (progress.guid === guid && progress.state !== 'inProgress') ended.resolve()
      }),
    ]
    const taken = join(folder, guid)
    try {
      const defaultPath = join(homedir(), 'Downloads', name)
      const [path] = await Promise.all([dialogs.showSaveDialog({ title: words.saveFile, defaultPath }), ended.promise])
      // A download that broke off has left no file under its id.
      if (path) await moveToChosenFile(taken, path)
    } catch {
      await dialogs.showMessageBox({ type: 'warning', message: words.downloadFailed(name) })
    } finally {
      for (const unsubscribe of subscriptions) unsubscribe()
      await rm(taken, { force: true })
    }
  }
}
