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
      // Turns that are shorter than was guessed bring further ones near.
      while (this.update());
    })
  }

  /** Not while React is drawing. */
  draw(turn: Element): void {
    flushSync(() => this.waiting.get(turn)?.(undefined))
  }

  /** Returns whether it changed a turn. */
  private update(): boolean {
    const viewport = this.dependencies.viewport.current
    const content = this.dependencies.content.current
    if (!viewport?.clientHeight || !content) return false
    const { top, bottom } = viewport.getBoundingClientRect()
    const toDraw = childrenWithin(content, top - drawWithinPx, bottom + drawWithinPx).filter(turn =>
      this.waiting.has(turn),
    )
    const toEmpty = [...this.drawn]
      .map(([turn, empty]) => ({ turn, empty, box: turn.getBoundingClientRect() }))
      .filter(({ turn, box }) => Math.max(box.top - bottom, top - box.bottom) > emptyBeyondPx && !isInUse(turn))
    if (toDraw.length === 0 && toEmpty.length === 0) return false

    this.dependencies.keepPlace(() =>
      flushSync(() => {
        for (const turn of toDraw) this.waiting.get(turn)?.(undefined)
        for (const { empty, box } of toEmpty) empty(box.height)
      }),
    )
    return true
  }
}

function isInUse(turn: Element): boolean {
  return turn.matches(':focus-within') || turn.querySelector('dialog[open]') !== null || isSelectingText(turn)
}
