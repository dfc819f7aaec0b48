import type { Protocol } from 'devtools-protocol'
import type { Session } from '../../chromium/session.ts'
import type { DialogAnswer, DialogQuestion } from '../../interface/partitions.ts'
import type { PageOwner } from './page-owner.ts'

/** A guest's `alert`, `confirm` and `prompt`. A debugger hears of them too, and whoever answers first has the say. */
export class Dialogs {
  /** Chromium's print dialog freezes the page just as well. */
  isPrinting = false
  private open: AbortController | undefined
  private shownCount = 0
  private isSilenced = false

  constructor(
    private readonly session: Session,
    private readonly guest: PageOwner,
  ) {
    session.events.on('Page.javascriptDialogOpening', dialog => void this.answer(dialog))
    session.events.on('Page.javascriptDialogClosed', () => this.withdraw())
    // Chromium would leave the page frozen, and the next document waiting for it.
    session.events.on(
      'Page.frameStartedNavigating',
      ({ frameId }) => frameId === session.target?.targetId && this.dismiss(),
    )
    guest.events.on('crashed', () => this.withdraw())
    guest.events.on('navigated', () => {
      this.isPrinting = false
      this.shownCount = 0
      this.isSilenced = false
    })
  }

  get isOpen(): boolean {
    return this.open !== undefined || this.isPrinting
  }

  dismiss(): void {
    if (this.open) this.session.post('Page.handleJavaScriptDialog', { accept: false })
    this.withdraw()
  }

  private withdraw(): void {
    this.open?.abort()
    this.open = undefined
  }

  private async answer(dialog: Protocol.Page.JavascriptDialogOpeningEvent): Promise<void> {
    const { type: kind, url, message, defaultPrompt: defaultValue = '' } = dialog
    if (kind === 'beforeunload') return
    const { rules, site } = this.guest.home
    this.withdraw()
    this.open = new AbortController()
    const { signal } = this.open
    const question = { kind, url: site?.fromChromium(url) ?? url, message, defaultValue }
    const { accepted, value = '' } = await (rules.answersDialogs
      ? rules.answerDialog(question, this.guest, signal)
      : this.askUser(question, signal))
    if (signal.aborted) return
    this.open = undefined
    this.session.post('Page.handleJavaScriptDialog', { accept: accepted, promptText: value })
  }

  /** From its second dialog on, the user can silence a document. */
  private async askUser({ url, ...question }: DialogQuestion, signal: AbortSignal): Promise<DialogAnswer> {
    if (this.isSilenced) return { accepted: false }
    const { id, host } = this.guest
    const view = {
      ...question,
      asker: URL.canParse(url) ? new URL(url).host : '',
      offersSilence: this.shownCount++ > 0,
    }
    signal.addEventListener('abort', () => host.stage.post('closeDialog', id))
    // It fails when the window's page has gone, and the guest with it.
    const choice = await host.stage.call('showDialog', id, view).catch(() => undefined)
    this.isSilenced = choice?.silenced ?? false
    return choice ?? { accepted: false }
  }
}
