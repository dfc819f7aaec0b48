/**
 * A drawn formula holds its characters twice, in the order in which they are drawn. So its source takes its place while
 * the browser copies, which is over before the next frame.
 */
export function copyFormulasAsSource(): void {
  const selection = getSelection()
  if (!selection?.rangeCount) return
  const { startContainer, endContainer } = selection.getRangeAt(0)
  for (const formula of document.querySelectorAll('.vrd-formula')) {
    const drawn = formula.firstElementChild
    const source = formula.querySelector('annotation')?.textContent
    const beginsInside = formula.contains(startContainer)
    // A part of a single formula is copied as it is.
    const isWanted = selection.containsNode(formula, true) && !(beginsInside && formula.contains(endContainer))
    if (!isWanted || !(drawn instanceof HTMLElement) || !source) continue

    const mark = drawn.matches('.katex-display') ? '$$' : '$'
    const standIn = document.createElement('span')
    standIn.textContent = `${mark}${source}${mark}`
    formula[beginsInside ? 'append' : 'prepend'](standIn)
    drawn.style.display = 'none'
    requestAnimationFrame(() => {
      standIn.remove()
      drawn.style.removeProperty('display')
    })
  }
}
