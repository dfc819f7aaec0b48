import type { MouseEvent } from 'react'

/**
 * For the stop button, which takes the place of the one that sends: the second click of a double click on that one falls
 * on it.
 */
export function onSingleClick(act: () => void): (event: MouseEvent) => void {
  return ({ detail }) => {
    if (detail < 2) act()
  }
}
