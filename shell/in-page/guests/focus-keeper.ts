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

  constructor(seats: () => Iterable<Seat>) {
    // The focus that a click takes may arrive after the loan has ended.
    addEventListener('blur', () => {
      setTimeout(() => {
        for (const seat of seats()) if (seat.hasStolenFocus && seat !== this.borrower) this.takeFrom(seat)
      })
    })
  }

  lend(seat: Seat): boolean {
    this.owner = focusedElement()
    this.borrower = seat
    seat.frame.focus()
    return seat.hasFocus
  }

  giveBack(): void {
    const seat = this.borrower
    this.borrower = undefined
    // The user may have clicked elsewhere meanwhile.
    if (seat?.hasFocus && this.owner !== seat.frame) this.takeFrom(seat)
  }

  private takeFrom(seat: Seat): void {
    seat.blur()
    this.owner?.focus({ preventScroll: true })
  }
}
