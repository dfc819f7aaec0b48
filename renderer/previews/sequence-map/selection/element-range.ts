import type { MouseEvent } from 'react'
import type { Direction, Range } from '../map-element.ts'

export type ViewerKind = 'LINEAR' | 'CIRCULAR'

export type ElementType =
  'SEQ' | 'ANNOTATION' | 'PRIMER' | 'FIND' | 'HIGHLIGHT' | 'ENZYME' | 'TRANSLATION' | 'TRANSLATION_HANDLE' | 'AMINOACID'

/** What a press on a drawn element selects. */
export interface ElementRange extends Range {
  /** The element's id in the page. */
  ref: string
  type: ElementType
  viewer: ViewerKind
  direction?: Direction
  name?: string
  /** An amino acid's whole translation. */
  parent?: ElementRange
}

export interface SelectionOperations {
  inputRef: (range: ElementRange) => void
  /** Withdraws this very registration: the element's parts in other blocks keep theirs. */
  onUnmount: (range: ElementRange) => void
  handleMouseEvent: (event: MouseEvent) => void
}

export class ElementRegistry {
  private readonly ranges = new Map<string, ElementRange[]>()

  add(range: ElementRange): void {
    this.ranges.set(range.ref, [...(this.ranges.get(range.ref) ?? []), range])
  }

  remove(range: ElementRange): void {
    const others = this.ranges.get(range.ref)?.filter(other => other !== range) ?? []
    if (others.length > 0) this.ranges.set(range.ref, others)
    else this.ranges.delete(range.ref)
  }

  /** Where both maps draw an element, it is selected as the circular map registered it. */
  find(id: string): ElementRange | undefined {
    const ranges = this.ranges.get(id)
    return ranges?.findLast(({ viewer }) => viewer === 'CIRCULAR') ?? ranges?.at(-1)
  }
}
