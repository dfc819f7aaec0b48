/*
 * Brings one download from the file Chromium writes to the path the application chooses, and emits
 * `ended` with the outcome. Transfer and choice run side by side: Chromium's progress events
 * settle `transfer`, while `saveAs` waits for the path, then for the transfer, and moves the file.
 * Cancelling aborts both waits at once, but the clean-up still holds until Chromium has let go of
 * the file.
 */
import { rm } from 'node:fs/promises'
import { basename } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import { moveToChosenFile } from '../../lib/files/move-to-chosen-file.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { unlessAborted } from '../../lib/waiting/unless-aborted.ts'
import type { Session } from '../chromium/session.ts'
import type { DownloadEnding, GuestDownload } from '../interface/partitions.ts'

/** A file that Chromium takes in while the application decides where it goes. */
export class Download implements GuestDownload {
  readonly events = new Emitter<{ progress: []; ended: [ending: DownloadEnding] }>()
  readonly url: string
  readonly suggestedName: string
  receivedBytes = 0
  totalBytes = 0
  private readonly guid: string
  private readonly cancelling = new AbortController()
  /** Resolves to whether all of it has come. */
  private readonly transfer = deferred<boolean>()

  constructor(
    private readonly browser: Session,
    { guid, url, suggestedFilename }: Protocol.Browser.DownloadWillBeginEvent,
    private readonly takenPath: string,
  ) {
    this.guid = guid
    this.url = url
    // Drops any folders from the suggestion: `../a/b.txt` becomes `b.txt`.
    this.suggestedName = basename(suggestedFilename)
    const subscriptions = [
      browser.events.on('Browser.downloadProgress', progress => progress.guid === guid && this.progress(progress)),
      browser.events.on('ended', () => this.transfer.resolve(false)),
    ]
    // Once settled, the transfer can't change, so later events are of no use. The end of the
    // browser's session settles it as incomplete.
    void this.transfer.promise.then(() => {
      for (const unsubscribe of subscriptions) unsubscribe()
    })
  }

  cancel = (): void => {
    this.cancelling.abort()
    this.browser.post('Browser.cancelDownload', { guid: this.guid })
  }

  async saveAs(path: Promise<string | undefined>, signal: AbortSignal): Promise<void> {
    signal.addEventListener('abort', this.cancel)
    // A signal that was aborted earlier fires no event, so the listener alone would miss it.
    if (signal.aborted) this.cancel()
    // A rejected choice or a failed move counts as interrupted, unless the download was cancelled.
    const ending = await this.save(path).catch(() => (this.cancelling.signal.aborted ? 'cancelled' : 'interrupted'))
    signal.removeEventListener('abort', this.cancel)
    // Removing the file earlier could leave Chromium still writing to it.
    await this.transfer.promise
    // What can't be removed lies in the profile, where it harms nobody.
    await rm(this.takenPath, { force: true }).catch(() => {})
    this.events.emit('ended', ending)
  }

  private async save(chosenPath: Promise<string | undefined>): Promise<DownloadEnding> {
    const { signal } = this.cancelling
    const path = await unlessAborted(chosenPath, signal)
    if (!path) {
      this.cancel()
      return 'cancelled'
    }
    if (!(await unlessAborted(this.transfer.promise, signal))) return 'interrupted'
    await moveToChosenFile(this.takenPath, path)
    return 'completed'
  }

  private progress({ state, receivedBytes, totalBytes }: Protocol.Browser.DownloadProgressEvent): void {
    this.receivedBytes = receivedBytes
    this.totalBytes = totalBytes
    if (state === 'inProgress') this.events.emit('progress')
    else this.transfer.resolve(state === 'completed')
  }
}
