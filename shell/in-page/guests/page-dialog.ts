import type { PageDialogChoice, PageDialogView } from '../../wire/guest-stage.ts'
import { words } from '../../wire/words.ts'
import { button, element } from '../element.ts'

/** A web page's `alert`, `confirm` or `prompt`. It covers only its guest, so the rest of the window goes on. */
export class PageDialog {
  readonly veil: HTMLElement
  private readonly choice = Promise.withResolvers<PageDialogChoice>()
  readonly chosen = this.choice.promise
  private readonly field = element('input', { type: 'text' })
  private readonly silence = element('input', { type: 'checkbox' })
  private readonly accept = button(words.ok, () => this.close(true))

  constructor({ kind, asker, message, defaultValue, offersSilence }: PageDialogView) {
    const title = words.siteSays(asker)
    const box = element('div', { role: 'alertdialog', ariaLabel: title })
    box.append(element('strong', {}, title), element('p', {}, message))
    if (kind === 'prompt') box.append(Object.assign(this.field, { value: defaultValue, ariaLabel: message }))
    if (offersSilence) box.append(element('label', {}, this.silence, words.silenceSite))
    const cancel = kind === 'alert' ? [] : [button(words.cancel, () => this.close(false))]
    box.append(element('footer', {}, ...cancel, this.accept))
    box.addEventListener('keydown', event => this.pressKey(event))
    this.veil = element('div', { className: 'veil' }, box)
  }

  focus(): void {
    const first = this.field.isConnected ? this.field : this.accept
    this.field.select()
    first.focus()
  }

  close(accepted: boolean): void {
    this.veil.remove()
    this.choice.resolve({ accepted, value: this.field.value, silenced: this.silence.checked })
  }

  private pressKey(event: KeyboardEvent): void {
    event.stopPropagation()
    if (event.isComposing) return
    if (event.key === 'Escape') this.close(false)
    if (event.key === 'Enter' && event.target === this.field) this.close(true)
  }
}
