/*
 * Shows the file tree with its top bar, and folds it to a narrow strip when the given fit says so.
 * Folding only hides the content, so the tree stays mounted. The keyboard focus is looked after by
 * an effect: it moves to the toggle when the tree folds and returns when it unfolds. The folding
 * itself is decided by the caller, to whom the toggle reports.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { ExplorerActions, type ExplorerFit, ExplorerTopBar, fileWorkspaceClasses, useStore } from '../../base/index.ts'
import { Checkbox, classNames, IconButton, Label } from '../../ui/index.ts'
import type { FileWorkbenchStore } from '../file-workbench-store.ts'
import { FileTree } from './file-tree.tsx'

interface ExplorerProps {
  files: FileWorkbenchStore
  name: string
  root: string
  fit: ExplorerFit
  visible: boolean
  onToggle: () => void
  /**
   * With it the toggle closes the whole file area, and so stays enabled even while the tree isn't
   * ready or the space is too narrow.
   */
  onClose?: () => void
  /**
   * Stands below the tree and is hidden along with it.
   */
  children: ReactNode
}

export function Explorer({ files, name, root, fit, visible, onToggle, onClose, children }: ExplorerProps) {
  const { tree, commands, access } = files
  const { ready, showHidden } = useStore(tree, state => ({ ready: state.ready, showHidden: state.showHidden }))
  const { collapsed, tooNarrow } = fit
  // Both ids carry the project's id, which keeps them apart from another project's explorer on the
  // same page. This one ties the toggle to the content it controls.
  const contentId = `vrd-file-directory-${access.projectId}`
  const checkboxId = `hidden-files-${access.projectId}`
  const toggle = useRef<HTMLButtonElement>(null)
  const content = useRef<HTMLDivElement>(null)
  // What had the focus inside the content when it was folded, kept until it unfolds.
  const displaced = useRef<HTMLElement>(null)

  // A layout effect runs before the browser paints, so the focus is moved before the user sees the
  // content gone.
  useLayoutEffect(() => {
    const { activeElement: focused, body } = document
    if (collapsed) {
      // The tree's menu would otherwise stay open over rows that are no longer shown.
      commands.closeMenu('tree')
      // A focus outside the content, such as in the document, isn't touched.
      if (!(focused instanceof HTMLElement && content.current?.contains(focused))) return
      displaced.current = focused
      toggle.current?.focus()
    } else {
      // The first document folds the tree for a moment, until the workbench has grown. The toggle is a new one then.
      if (focused === body) findFocusTarget(displaced.current, content.current)?.focus({ preventScroll: true })
      displaced.current = null
    }
  }, [collapsed, commands])

  const label = onClose ? '收起文件区' : collapsed ? '展开文件目录' : '收起文件目录'
  return (
    <aside
      className={classNames(fileWorkspaceClasses.explorer, collapsed && 'is-collapsed')}
      aria-label="文件目录"
      style={{ width: fit.width }}
    >
      <ExplorerTopBar
        name={name}
        title={root}
        collapsed={collapsed}
        toggle={
          <IconButton
            ref={toggle}
            className="vrd-explorer-toggle"
            icon={onClose ? 'PanelRightClose' : 'PanelLeft'}
            label={label}
            title={tooNarrow && !onClose ? '窗口太窄，扩大后可展开文件目录' : label}
            aria-controls={contentId}
            aria-expanded={!collapsed}
            disabled={!onClose && (!ready || tooNarrow)}
            // Taking the focus would commit a name that is being typed.
            onMouseDown={event => commands.state.inlineEditor && event.preventDefault()}
            onClick={() => (onClose ?? onToggle)()}
          />
        }
        actions={
          <ExplorerActions
            onCreate={kind => commands.startCreate(kind)}
            onRefresh={() => access.runFileCommand(() => tree.refreshTree({ isAsked: true }))}
            onCollapse={() => tree.collapseAll()}
          />
        }
      />
      <div ref={content} id={contentId} className={fileWorkspaceClasses.content} hidden={collapsed}>
        <FileTree files={files} shown={ready && visible && !collapsed} />
        {children}
        <Label htmlFor={checkboxId} className="vrd-hidden-files">
          <Checkbox id={checkboxId} checked={showHidden} onCheckedChange={checked => tree.setShowHidden(checked)} />
          显示隐藏文件
        </Label>
      </div>
    </aside>
  )
}

/** The name field of a file that was just made has gone meanwhile. Its row is the selected one. */
function findFocusTarget(displaced: HTMLElement | null, content: HTMLElement | null) {
  // Only an element that has left the page is replaced by the selected row. Null stays null, so
  // the first render of an open explorer takes no focus.
  return displaced?.isConnected === false ? content?.querySelector<HTMLElement>('[aria-current="true"]') : displaced
}
