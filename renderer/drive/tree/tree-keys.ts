/*
 * Maps arrow, Home and End presses on a tree row to a focus move or to folding, reading the order
 * of the rows from the DOM at each press.
 */
import type { KeyboardEvent } from 'react'

const row = 'button[role="treeitem"]:enabled'

/** Moves the focus as in any tree. A folder also gives what opens and closes it. */
export function handleTreeKey(
  event: KeyboardEvent<HTMLElement>,
  folder?: { expanded: boolean; setExpanded: (expanded: boolean) => void },
): void {
  const { key, currentTarget: current } = event
  const rows = [...(current.closest('[role="tree"]')?.querySelectorAll(row) ?? [])]
  const index = rows.indexOf(current)
  const actions: Record<string, () => void> = {
    ArrowDown: () => focus(rows[index + 1]),
    // On the first row this reads rows[-1], which is undefined, so the focus stays put; at(-1)
    // here would wrap to the last row.
    ArrowUp: () => focus(rows[index - 1]),
    Home: () => focus(rows[0]),
    End: () => focus(rows.at(-1)),
    // A folder's group follows its row.
    ArrowRight: () => {
      if (folder?.expanded) focus(current.nextElementSibling?.querySelector(row))
      else folder?.setExpanded(true)
    },
    ArrowLeft: () => {
      if (folder?.expanded) folder.setExpanded(false)
      else focus(current.closest('[role="group"]')?.previousElementSibling)
    },
  }
  // Other keys leave before preventDefault, so Tab and Enter keep their browser behaviour.
  if (!actions[key]) return
  event.preventDefault()
  actions[key]()
}

function focus(element: Element | null | undefined): void {
  if (element instanceof HTMLElement) element.focus()
}
