/*
 * Lays out the top of a file explorer: a bar with the host's actions and, below it, the folder's
 * name beside the toggle. Neither component holds state; folding, creating and refreshing are left
 * to the host's callbacks.
 */
import type { ReactNode } from 'react'
import { IconButton } from '../../ui/index.ts'
import './chrome.css'

interface ExplorerTopBarProps {
  name: string
  /** The tooltip, such as the folder's whole path. */
  title?: string
  collapsed: boolean
  /** The host's button that collapses the explorer. */
  toggle: ReactNode
  actions: ReactNode
}

export function ExplorerTopBar({ name, title = name, collapsed, toggle, actions }: ExplorerTopBarProps) {
  // The toggle is drawn in both forms, since a folded explorer could not be opened again without
  // it.
  if (collapsed) return <div className="vrd-explorer-folded">{toggle}</div>
  return (
    <>
      <div className="vrd-bar">
        <h2>文件</h2>
        <span className="vrd-spacer" />
        {actions}
      </div>
      <div className="vrd-row-heading vrd-explorer-name">
        <span title={title}>{name}</span>
        {toggle}
      </div>
    </>
  )
}

interface ExplorerActionsProps {
  /** Absent where nothing may be created. */
  onCreate?: (kind: 'file' | 'directory') => void
  onRefresh: () => void
  onCollapse: () => void
}

/**
 * Without `onCreate` both create buttons go, while refresh and collapse stay. The callbacks are
 * wrapped so that they don't receive the click event.
 */
export function ExplorerActions({ onCreate, onRefresh, onCollapse }: ExplorerActionsProps) {
  return (
    <>
      {onCreate && (
        <>
          <IconButton label="新建文件" icon="FilePlus" iconSize={14} onClick={() => onCreate('file')} />
          <IconButton label="新建文件夹" icon="FolderPlus" iconSize={14} onClick={() => onCreate('directory')} />
        </>
      )}
      <IconButton label="刷新" icon="RefreshCw" iconSize={14} onClick={() => onRefresh()} />
      <IconButton label="全部折叠" icon="SquareMinus" iconSize={14} onClick={() => onCollapse()} />
    </>
  )
}
