import type { Placement } from '../../wire/guest-stage.ts'
import { keysMove, unnoticed } from '../key-moves.ts'
import type { Seat } from './seat.ts'

function focusedElement(): HTMLElement | undefined {
  let focused = document.activeElement
  // A guest's own shadow tree is closed, so the search ends at its element.
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
  return focused instanceof HTMLElement ? focused : undefined
}

/** Lends the focus to a guest for a debugger's input, and puts it back where the user had it. */
export class FocusKeeper {
  private borrower: Seat | undefined
  private owner: HTMLElement | undefined
  private isLentByWindow = false
  private isBorrowing = false
  /** What the user's field would hear of a loan. Many fields take their text as entered when they are left. */
  private untold: FocusEvent[] = []
  private returned: Promise<void> | undefined
  /** The page with the user's keys was closed, and they wait for the one that takes its place. */
  private isVacant = false

  constructor(private readonly seats: () => Iterable<Seat>) {
    for (const name of ['blur', 'focusout'] as const) {
      addEventListener(name, event => this.isBorrowing && this.withhold(event), { capture: true })
    }
    // During a loan the user may turn elsewhere, and is to find the focus there.
    addEventListener('focusin', () => {
      this.isVacant = false
      this.noteOwner()
    })
    // The focus that a click takes may arrive after the loan has ended.
    addEventListener('blur', () => {
      setTimeout(() => {
        for (const seat of this.seats()) {
          if (seat.hasStolenFocus && seat !== this.borrower) this.takeFrom(seat)
        }
      })
    })
  }

  /** A page that is hidden leaves the user's keys to the one in its place, such as the new tab that its link has opened. */
  place(seat: Seat, placement: Placement): void {
    const isUsers = this.isUsers(seat)
    seat.place(placement)
    if (this.isVacant && seat.takesInput) seat.frame.focus()
    if (!isUsers || seat.hasFocus) return
    for (const other of this.seats()) {
      if (other.takesInput) other.frame.focus()
    }
  }

  remove(seat: Seat): void {
    if (seat === this.borrower) this.giveBack()
    const isUsers = this.isUsers(seat)
    seat.remove()
    if (isUsers) this.isVacant = true
  }

  async lend(seat: Seat): Promise<boolean> {
    await this.returned
    this.noteOwner()
    this.borrower = seat
    this.isLentByWindow = document.hasFocus()
    this.isBorrowing = true
    unnoticed(() => seat.frame.focus())
    this.isBorrowing = false
    if (this.isLentByWindow && seat.hasFocus) await keysMove('blur')
    return seat.hasFocus
  }

  giveBack(): void {
    const seat = this.borrower
    this.borrower = undefined
    // The user may have clicked elsewhere meanwhile.
    if (seat?.hasFocus && this.owner !== seat.frame) {
      this.takeFrom(seat)
      this.returned = this.isLentByWindow ? keysMove('focus') : undefined
    }
    this.tellWhoWasLeft()
  }

  private withhold(event: FocusEvent): void {
    event.stopImmediatePropagation()
    this.untold.push(event)
  }

  private tellWhoWasLeft(): void {
    for (const { type, target, bubbles, composed } of this.untold.splice(0)) {
      if (target !== document.activeElement) target?.dispatchEvent(new FocusEvent(type, { bubbles, composed }))
    }
  }

  private isUsers(seat: Seat): boolean {
    return seat.hasFocus && seat !== this.borrower
  }

  /** Neither a borrower nor a thief is one. */
  private noteOwner(): void {
    for (const seat of this.seats()) {
      if (seat.hasStolenFocus || (seat.hasFocus && seat === this.borrower)) return
    }
    this.owner = focusedElement()
  }

  private takeFrom(seat: Seat): void {
    const { owner } = this
    seat.blur()
    owner?.focus({ preventScroll: true })
  }
}
