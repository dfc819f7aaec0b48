import katex from 'katex'
import 'katex/dist/katex.css'
import { copyFormulasAsSource } from './copied-formulas.ts'

document.addEventListener('copy', copyFormulasAsSource)

/** A formula may be another person's. It gets no links or pictures, and can't cover or stall the window. */
const limits = { trust: false, maxExpand: 1000, maxSize: 20 }

/** A fraction takes about seven levels. Laying out a few thousand ends the page's process. */
const maxDepth = 250

/** A formula that can't be parsed shows its source in the typesetter's colour for errors. */
export function typeset(source: string, element: HTMLElement, displayMode: boolean): void {
  try {
    katex.render(source, element, { displayMode, throwOnError: false, strict: 'ignore', ...limits })
    if (isTooDeep(element)) element.textContent = source
  } catch {
    // Not a mistake in the formula but its size: thousands of nested groups overflow the stack.
    element.textContent = source
  }
}

function isTooDeep(element: Element): boolean {
  let level = [element]
  for (let depth = 0; depth < maxDepth && level.length > 0; depth++) level = level.flatMap(each => [...each.children])
  return level.length > 0
}
