import katex from 'katex'
import 'katex/dist/katex.css'

/** A formula that can't be parsed shows its source in the typesetter's colour for errors. */
export function typeset(source: string, element: HTMLElement, displayMode: boolean): void {
  try {
    katex.render(source, element, { displayMode, throwOnError: false })
  } catch {
    // Not a mistake in the formula but its size: thousands of nested groups overflow the stack.
    element.textContent = source
  }
}
