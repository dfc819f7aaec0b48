import type { BridgeResult } from '../../../common/bridge/index.ts'
import { DesktopError, isTransientConnection } from '../../../common/errors/index.ts'
import type { WorkbenchView } from '../../../common/workbench/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { askDesktop, type CancelTimer, type ViewTimers } from '../../base/index.ts'
import type { ViewRequest } from './request-classes.ts'

export interface ComposerDraftDependencies {
  request: (request: ViewRequest) => Promise<BridgeResult<WorkbenchView>>
  timers: ViewTimers
  /** For a save that nobody waits for. */
  onAutosaveFailed: (message: string) => void
  /** The failure with this message is over. */
  onRecovered: (message: string) => void
}

/** How far a draft had come when a request left. */
export interface DraftMark {
  edits: number
  saves: number
}

const autosaveDelayMs = 350
const retryMs = 15_000
const unsavedText = '草稿尚未保存'

/** The composer's text for one session. It is saved to that session and no other, also after the page has left it. */
export class ComposerDraft {
  text: string
  /** What the desktop holds, as far as the window knows. */
  savedText: string
  private edited = false
  private edits = 0
  private saves = 0
  private cancelAutosave?: CancelTimer
  private saving?: Promise<void>
  private rewriting?: Promise<void>
  private readonly failures = new Set<string>()

  constructor(
    public sessionId: string,
    storedText: string,
    private readonly dependencies: ComposerDraftDependencies,
  ) {
    this.text = storedText
    this.savedText = storedText
  }

  get dirty(): boolean {
    return this.edited || this.text !== this.savedText
  }

  mark(): DraftMark {
    return { edits: this.edits, saves: this.saves }
  }

  isEditedSince(mark: DraftMark): boolean {
    return this.edits !== mark.edits
  }

  edit(text: string): void {
    this.text = text
    this.edited = true
    this.edits++
    this.saveSoon()
  }

  saveSoon(delayMs = autosaveDelayMs): void {
    this.cancelAutosave?.()
    if (!this.dirty) return
    this.cancelAutosave = this.dependencies.timers.after(delayMs, () => {
      this.flush().catch((error: Error) => {
        const isStillAway = delayMs === retryMs && isTransientConnection(error)
        // Told again every time, it would come back whenever it is closed.
        if (!isStillAway) this.dependencies.onAutosaveFailed(error.message)
      })
    })
  }

  /** Takes the text of a view that was asked for at `mark`, unless the window may know a newer one. */
  follow(storedText: string, mark: DraftMark | undefined): void {
    const isAtRest = !this.dirty && !this.saving && !this.rewriting
    if (!isAtRest || mark?.edits !== this.edits || mark.saves !== this.saves) return
    this.text = storedText
    this.savedText = storedText
  }

  /** What to show now that a request, which left at `mark`, has made `storedText` the desktop's draft. */
  textAfter(storedText: string, mark: DraftMark): string {
    if (!this.isEditedSince(mark)) return storedText
    if (storedText === this.savedText) return this.text
    // Whoever types on right after Enter does so behind the message, which must not be sent a second time. A draft that
    // had made way for the edit of that message is back by now, and stays in front.
    const typed = this.text.startsWith(this.savedText) ? this.text.slice(this.savedText.length) : this.text
    return [storedText, typed].filter(Boolean).join('\n')
  }

  /** The desktop has changed its draft, and `text` is what the composer shows from now on. */
  replace(storedText: string, text = storedText): void {
    this.savedText = storedText
    this.text = text
    this.edited = false
    this.edits++
    this.saveSoon()
  }

  /** Holds all saves back while the desktop rewrites the draft. Returns the function that lets them go on. */
  hold(): () => void {
    const { promise, resolve } = deferred()
    this.rewriting = promise
    return () => {
      this.rewriting = undefined
      resolve()
    }
  }

  /** Rejects with the words to show. With `force`, a clean text is sent too, which confirms what the desktop holds. */
  async flush(force = false): Promise<void> {
    let mustConfirm = force
    while (this.rewriting || this.saving) {
      if (!this.rewriting) mustConfirm = false
      // Whoever started that save hears of its failure. Here it only leaves the text dirty.
      await (this.rewriting ?? this.saving)?.catch(() => {})
    }
    this.cancelAutosave?.()
    if (!this.dirty && !mustConfirm) return
    this.saving = this.save().finally(() => {
      this.saving = undefined
    })
    await this.saving
    if (this.dirty) await this.flush()
  }

  private async save(): Promise<void> {
    const { sessionId, text, savedText, edits } = this
    let result = await this.send(text, savedText)
    if (!result.ok && result.code === 'DRAFT_CHANGED') {
      this.failures.add(result.message)
      result = (await this.settleConflict(text, savedText)) ?? result
    }
    if (!result.ok) {
      // The session got its thread's id on the way: the text is still dirty, and goes there next.
      if (sessionId !== this.sessionId) return
      // Nothing tells that an outage has ended, and the user may have finished typing.
      if (isTransientConnection(result)) this.saveSoon(retryMs)
      const message = result.message || unsavedText
      this.failures.add(message)
      throw new DesktopError(result.code, message)
    }
    this.savedText = text
    this.saves++
    if (edits === this.edits) this.edited = false
    for (const message of this.failures) this.dependencies.onRecovered(message)
    this.failures.clear()
  }

  /** Two conflicts overwrite nobody's words: the desktop has this very text already, or it has none. */
  private async settleConflict(text: string, expectedText: string): Promise<BridgeResult<unknown> | undefined> {
    const snapshot = await askDesktop(() => this.dependencies.request({ kind: 'snapshot' }))
    if (!snapshot.ok || snapshot.value.sessionId !== this.sessionId) return undefined
    const storedText = snapshot.value.draft.text
    if (storedText === text) return snapshot
    return storedText === '' && text !== expectedText ? this.send(text, '') : undefined
  }

  private send(text: string, expectedText: string): Promise<BridgeResult<unknown>> {
    const { sessionId } = this
    return askDesktop(() => this.dependencies.request({ kind: 'draft', sessionId, text, expectedText }), unsavedText)
  }
}
