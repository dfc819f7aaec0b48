import { createContext } from 'react'
import { flushSync } from 'react-dom'
import { isSelectingText } from './text-selection.ts'

/** Empties the turn at this height, or draws its contents when there is none. */
type SetWaitingHeight = (heightPx: number | undefined) => void

interface NearTurnsDependencies {
  viewport: () => HTMLElement | null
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
  private readonly turns = new Map<Element, SetWaitingHeight>()
  private frame = 0

  constructor(private readonly dependencies: NearTurnsDependencies) {}

  /** Returns the function that takes it out again. */
  add(turn: Element, setWaitingHeight: SetWaitingHeight): () => void {
    this.turns.set(turn, setWaitingHeight)
    this.updateBeforePaint()
    return () => void this.turns.delete(turn)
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
    flushSync(() => this.turns.get(turn)?.(undefined))
  }

  /** Returns whether it changed a turn. */
  private update(): boolean {
    const viewport = this.dependencies.viewport()
    if (!viewport?.clientHeight) return false
    const screen = viewport.getBoundingClientRect()
    const changes: (() => void)[] = []
    for (const [turn, setWaitingHeight] of this.turns) {
      const { top, bottom, height } = turn.getBoundingClientRect()
      const distance = Math.max(top - screen.bottom, screen.top - bottom)
      if (turn.hasAttribute('data-waiting')) {
        if (distance < drawWithinPx) changes.push(() => setWaitingHeight(undefined))
      } else if (distance > emptyBeyondPx && !isInUse(turn)) changes.push(() => setWaitingHeight(height))
    }
    if (changes.length === 0) return false
    this.dependencies.keepPlace(() =>
      flushSync(() => {
        for (const change of changes) change()
      }),
    )
    return true
  }
}

function isInUse(turn: Element): boolean {
  return turn.matches(':focus-within') || turn.querySelector('dialog[open]') !== null || isSelectingText(turn)
}
