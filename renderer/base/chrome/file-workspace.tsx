import type { CSSProperties, ReactNode } from 'react'
import { asShown, withLineEndsOf } from './line-ends.ts'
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

interface FileEditorProps {
  /** `text` is what is saved, `buffer` what has been made of it. */
  file: { text: string; buffer: string }
  readOnly?: boolean
  onEdit: (buffer: string) => void
}

export function FileEditor({ file, readOnly, onEdit }: FileEditorProps) {
  return (
    <textarea
      ref={takeFocusFromToolbar}
      className={fileWorkspaceClasses.editor}
      aria-label="文件编辑器"
      spellCheck={false}
      readOnly={readOnly}
      value={asShown(file.buffer)}
      onChange={event => onEdit(withLineEndsOf(file.text, event.target.value))}
    />
  )
}

/** Who has just pressed "edit" goes on typing. An editor that comes up in any other way leaves the focus where it is. */
function takeFocusFromToolbar(editor: HTMLTextAreaElement | null): void {
  if (!editor || !document.activeElement?.closest('.vrd-document-toolbar')) return
  editor.setSelectionRange(0, 0)
  editor.focus({ preventScroll: true })
}
