/**
 * Tells whether a press may start a text selection, and whether one now touches an element.
 */
export function beginsSelection({ button, target }: PointerEvent, element: HTMLElement | null): boolean {
  if (button !== 0 || !(target instanceof Element) || !element?.contains(target)) return false
  return !target.closest('button, input, textarea, select')
}

export function isSelectingText(element: Element | null): boolean {
  const selection = element && document.getSelection()
  if (!element || !selection) return false
  // The page's selection can outlast the user's move into a field.
  const focused = document.activeElement
  // A field inside the element doesn't rule the selection out.
  if (focused?.matches('input, textarea, select, :read-write') && !element.contains(focused)) return false
  const ranges = Array.from({ length: selection.rangeCount }, (_, index) => selection.getRangeAt(index))
  // A collapsed range is a mere caret. Touching the element is enough; the range needn't lie
  // within it.
  return ranges.some(range => !range.collapsed && range.intersectsNode(element))
}
