import katex from 'katex'
import 'katex/dist/katex.css'

/** A formula may be another person's. It gets no links or pictures, and can't cover or stall the window. */
const limits = { trust: false, maxExpand: 1000, maxSize: 20 }

/** A formula that can't be parsed shows its source in the typesetter's colour for errors. */
export function typeset(source: string, element: HTMLElement, displayMode: boolean): void {
  try {
    katex.render(source, element, { displayMode, throwOnError: false, strict: 'ignore', ...limits })
  } catch {
    // Not a mistake in the formula but its size: thousands of nested groups overflow the stack.
    element.textContent = source
  }
}
