/**
 * Decides how wide the explorer is beside a document, and whether it has to fold.
 */
export const explorerWidths = { collapsed: 44, min: 180, max: 360, initial: 240 }
export const minDocumentWidth = 300
const handleWidth = 5

interface ExplorerSituation {
  containerWidth: number
  documentShown: boolean
  prefersCollapsed: boolean
  preferredWidth: number
}

export interface ExplorerFit {
  /** No room for both the explorer and a document. */
  tooNarrow: boolean
  collapsed: boolean
  width: number
}

export function fitExplorer(situation: ExplorerSituation): ExplorerFit {
  const { containerWidth, documentShown, prefersCollapsed, preferredWidth } = situation
  // At 600 wide, 295 remain, which caps a preferred 360. At 480 only 175 remain, under the minimum
  // of 180, so it folds to 44.
  const room = documentShown ? containerWidth - minDocumentWidth - handleWidth : containerWidth
  const tooNarrow = room < explorerWidths.min
  // Alone, the explorer fills the container, even if folding is preferred.
  if (!documentShown) return { tooNarrow, collapsed: false, width: containerWidth }
  const collapsed = tooNarrow || prefersCollapsed
  return { tooNarrow, collapsed, width: collapsed ? explorerWidths.collapsed : Math.min(preferredWidth, room) }
}
