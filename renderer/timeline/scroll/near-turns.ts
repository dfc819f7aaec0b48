import { createContext, type RefObject } from 'react'
import { flushSync } from 'react-dom'
import { childrenWithin } from './children-within.ts'
import { isSelectingText } from './text-selection.ts'

/** Empties the turn at this height, or draws its contents when there is none. */
type SetWaitingHeight = (heightPx: number | undefined) => void

interface NearTurnsDependencies {
  viewport: RefObject<HTMLElement | null>
  /** The turns are its children. */
  content: RefObject<HTMLElement | null>
  /** Runs a change of heights without moving what is being read. */
  keepPlace: (change: () => void) => void
}

const drawWithinPx = 800
/** Well beyond that, so that going back and forth at the edge draws nothing twice. */
const emptyBeyondPx = 3000
/** The layout that follows costs as much for one as for several. */
const leastEmptied = 4

export const NearTurnsContext = createContext<NearTurns | undefined>(undefined)

/** The turn around the element, if its contents aren't drawn. */
export function waitingTurnOf(element: Element): Element | undefined {
  return element.closest('.vrd-turn[data-waiting]') ?? undefined
}

/**
 * Draws the contents of the turns near the screen, and empties those far from it. It measures for itself: an
 * intersection observer reports only after the frame is painted, which would show an empty turn after every jump.
 */
export class NearTurns {
  private readonly waiting = new Map<Element, SetWaitingHeight>()
  private readonly drawn = new Map<Element, SetWaitingHeight>()
  private frame = 0

  constructor(private readonly dependencies: NearTurnsDependencies) {}

  /** Returns the function that takes it out again. */
  add(turn: Element, waits: boolean, setWaitingHeight: SetWaitingHeight): () => void {
    const turns = waits ? this.waiting : this.drawn
    turns.set(turn, setWaitingHeight)
    this.updateBeforePaint()
    return () => void turns.delete(turn)
  }

  updateBeforePaint(): void {
    this.frame ||= requestAnimationFrame(() => {
      this.frame = 0
      this.update()
    })
  }

  /** Not while React is drawing. */
  draw(turn: Element): void {
    flushSync(() => this.waiting.get(turn)?.(undefined))
  }

  /** Just before the browser copies: what isn't drawn would be missing, without a word. */
  drawSelected(): void {
    if (!this.dependencies.viewport.current?.clientHeight) return
    const selected = [...this.waiting.keys()].filter(turn => isSelectingText(turn))
    if (selected.length === 0) return
    this.drawInPlace(selected)
    // Left there, they would take longer than all the rest: the browser searches the selection for each folded part.
    requestAnimationFrame(() => this.emptyAll(selected))
  }

  /**
   * A turn can take most of a frame, so only those on the screen are drawn at once. The other work goes step by step:
   * each changed turn is added again, and that asks for the next frame.
   */
  private update(): void {
    const viewport = this.dependencies.viewport.current
    if (!viewport?.clientHeight) return
    const { top, bottom } = viewport.getBoundingClientRect()

    let onScreen = this.waitingWithin(top, bottom)
    if (onScreen.length > 0) {
      // Turns that are shorter than was guessed bring further ones in.
      for (; onScreen.length > 0; onScreen = this.waitingWithin(top, bottom)) this.drawInPlace(onScreen)
      return
    }
    const next =
      this.waitingWithin(top - drawWithinPx, top).at(-1) ?? this.waitingWithin(bottom, bottom + drawWithinPx).at(0)
    if (next) this.drawInPlace([next])
    else this.emptyOutside(top - emptyBeyondPx, bottom + emptyBeyondPx)
  }

  private waitingWithin(top: number, bottom: number): Element[] {
    const content = this.dependencies.content.current
    return content ? childrenWithin(content, top, bottom).filter(turn => this.waiting.has(turn)) : []
  }

  private drawInPlace(turns: Element[]): void {
    this.dependencies.keepPlace(() =>
      flushSync(() => {
        for (const turn of turns) this.waiting.get(turn)?.(undefined)
      }),
    )
  }

  /** They keep their heights, so nothing moves. */
  private emptyOutside(top: number, bottom: number): void {
    // A dialog is drawn into the body, whichever turn opened it.
    if (document.querySelector('dialog[open]')) return
    const far = [...this.drawn.keys()].filter(turn => {
      const box = turn.getBoundingClientRect()
      return (box.top > bottom || box.bottom < top) && !isInUse(turn)
    })
    if (far.length >= leastEmptied) this.emptyAll(far)
  }

  private emptyAll(turns: Element[]): void {
    const measured = turns.map(turn => ({ turn, height: turn.getBoundingClientRect().height }))
    flushSync(() => {
      for (const { turn, height } of measured) this.drawn.get(turn)?.(height)
    })
  }
}

function isInUse(turn: Element): boolean {
  return turn.matches(':focus-within') || turn.querySelector('[data-keeps-turn]') !== null || isSelectingText(turn)
}
