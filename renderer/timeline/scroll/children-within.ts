/** Of children that stand one below the other, those that reach into the band. Thousands cost only a few measurements. */
export function childrenWithin({ children }: Element, bandTop: number, bandBottom: number): Element[] {
  let low = 0
  let high = children.length
  while (low < high) {
    const middle = (low + high) >> 1
    const box = children[middle]?.getBoundingClientRect()
    // One that isn't laid out tells nothing, so the walk below starts before it.
    if (box?.height && box.bottom <= bandTop) low = middle + 1
    else high = middle
  }

  const within = []
  for (let child = children.item(low); child; child = child.nextElementSibling) {
    const { top, bottom, height } = child.getBoundingClientRect()
    if (top >= bandBottom) break
    if (height > 0 && bottom > bandTop) within.push(child)
  }
  return within
}
