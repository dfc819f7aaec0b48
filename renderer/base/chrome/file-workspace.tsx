import type { CSSProperties, ReactNode } from 'react'
import './chrome.css'

/** Local and cloud files are built from the same parts, so that they look and behave alike. */
export const fileWorkspaceClasses = {
  workspace: 'vrd-file-workspace vrd-split',
  explorer: 'vrd-explorer vrd-side',
  content: 'vrd-explorer-content',
  tree: 'vrd-tree',
  row: 'vrd-tree-node vrd-row',
  label: 'vrd-tree-label vrd-row-text',
  menu: 'vrd-file-menu',
  editor: 'vrd-file-editor',
  document: 'vrd-document-area vrd-pane',
} as const

export function DocumentToolbar({ children }: { children: ReactNode }) {
  return <div className="vrd-document-toolbar">{children}</div>
}

/** Draws the line of a folder down behind what it holds. */
export function TreeDepthGuide({ depth, children }: { depth: number; children: ReactNode }) {
  return (
    <div className="vrd-tree-guide" role="none" style={{ '--guide-depth': depth } as CSSProperties}>
      {children}
    </div>
  )
}
