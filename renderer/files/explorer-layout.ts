/*
 * Turns a stored layout, which may be missing or partial, into a complete one with a usable width.
 */
import type { FileTreeView } from '../../common/workbench/index.ts'
import { clamp } from '../../lib/pure/clamp.ts'
import { explorerWidths } from '../base/index.ts'

export type ExplorerLayout = Required<NonNullable<FileTreeView['directory']>>

export function normalizeExplorerLayout(stored: FileTreeView['directory']): ExplorerLayout {
  const { min, max, initial } = explorerWidths
  const width = stored?.width
  // With nothing stored, the explorer is open when alone and folded in a split, because each
  // comparison names the non-default value.
  return {
    singleCollapsed: stored?.singleCollapsed === true,
    splitCollapsed: stored?.splitCollapsed !== false,
    width: width !== undefined && Number.isFinite(width) ? clamp(Math.round(width), min, max) : initial,
  }
}
