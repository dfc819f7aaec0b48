import type { MouseEvent } from 'react'

/** At the pointer, or at the element when the keyboard asked for the menu. */
export function menuPoint({ clientX, clientY }: MouseEvent, element: Element): { x: number; y: number } {
  if (clientX || clientY) return { x: clientX, y: clientY }
  const { left, top, height } = element.getBoundingClientRect()
  return { x: left + 12, y: top + Math.min(height, 24) }
}
