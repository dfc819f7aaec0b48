import type { FrameSettings, PageDialogChoice, PageDialogView, Placement } from '../../wire/guest-stage.ts'
import { element } from '../element.ts'
import { addContentPolicy, type ControlledFrame, createFrame } from './controlled-frame.ts'
import { PageDialog } from './page-dialog.ts'

/** One guest's place in the window. */
export class Seat {
  readonly frame: ControlledFrame
  private readonly box = element('div', { className: 'seat' })
  takesInput = false
  private dialog: PageDialog | undefined
  /** Chromium cancels a page's dialog as soon as this is collected. */
  heldDialog: object | undefined
  /** Taking the frame away before this has settled kills the window. */
  starting: Promise<void> = Promise.resolve()

  constructor(stage: ShadowRoot, { partition, contentPolicy, placement }: FrameSettings) {
    this.frame = createFrame(partition)
    this.frame.addEventListener('dialog', event => {
      // The main process hears of it by itself, and answers there.
      event.preventDefault()
      this.heldDialog = event.dialog
    })
    this.place(placement)
    this.box.append(this.frame)
    stage.append(this.box)
    if (contentPolicy) addContentPolicy(this.frame, contentPolicy)
  }

  get hasFocus(): boolean {
    return (this.box.getRootNode() as ShadowRoot).activeElement === this.frame
  }

  /** A debugger's click moves the focus even into a guest that the user can't see. */
  get hasStolenFocus(): boolean {
    return !this.takesInput && this.hasFocus
  }

  place({ x, y, width, height, visible, locked }: Placement): void {
    this.box.style.left = `${x}px`
    this.box.style.top = `${y}px`
    // Without an area a page has no layout, and would lose its scroll position.
    const hasArea = width > 0 && height > 0
    if (hasArea) {
      this.box.style.width = `${width}px`
      this.box.style.height = `${height}px`
    }
    const isShown = this.box.classList.toggle('shown', visible && hasArea)
    this.takesInput = isShown && !locked
    if (!this.takesInput) this.blur()
    this.box.classList.toggle('covered', !this.takesInput)
    this.box.ariaHidden = String(!isShown)
    this.frame.tabIndex = this.takesInput ? 0 : -1
    if (this.dialog) this.dialog.veil.inert = !this.takesInput
  }

  blur(): void {
    if (!this.hasFocus) return
    this.frame.blur()
    window.focus()
  }

  /** Returns what gives the focus back after a question, if the page has it now. */
  rememberFocus(): (() => void) | undefined {
    if (!this.hasFocus || !this.takesInput) return undefined
    return () => this.takesInput && this.frame.focus()
  }

  showDialog(view: PageDialogView): Promise<PageDialogChoice> {
    const returnFocus = this.rememberFocus()
    const dialog = new PageDialog(view)
    this.dialog = dialog
    dialog.veil.inert = !this.takesInput
    this.box.append(dialog.veil)
    if (!returnFocus) return dialog.chosen
    dialog.focus()
    return dialog.chosen.finally(returnFocus)
  }

  closeDialog(): void {
    this.dialog?.close(false)
  }

  remove(): void {
    this.closeDialog()
    this.place({ x: 0, y: 0, width: 0, height: 0, visible: false, locked: true })
    const leave = () => this.box.remove()
    this.starting.then(leave, leave)
  }
}
