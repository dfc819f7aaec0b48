/*
 * Draws a flat list of path items as a nested tree whose folders open and close. ShareFileTree has
 * buildFileTree turn the items into nodes, and Branch draws one node and then itself for the
 * children, handing the same controls down unchanged. RowContent picks the parts of a row from the
 * controls it gets, so a tree given only items is read-only. The one state kept here is whether a
 * folder is open; the selection belongs to the caller.
 */
import { type CSSProperties, type ReactNode, useState } from 'react'
import { FileTypeIcon } from '../../base/index.ts'
import { Checkbox, Icon } from '../../ui/index.ts'
import { buildFileTree, type TreeItem, type TreeNode, tickOf } from './file-tree.ts'
import { formatShareSize } from './formats.ts'
import './parts.css'

interface TreeControls {
  /**
   * Compared with the paths that a node covers; when it is left out, none of them counts as
   * chosen.
   */
  selected?: ReadonlySet<string>
  /** With it every row has a check box. */
  onToggle?: (paths: string[], choose: boolean) => void
  disabled?: boolean
  actions?: (node: TreeItem) => ReactNode
  /**
   * Reached from file rows only: a folder's name stays plain text.
   */
  onOpen?: (node: TreeItem) => void
}

interface BranchProps extends TreeControls {
  node: TreeNode
  depth: number
}

export function ShareFileTree({ items, ...controls }: TreeControls & { items: readonly TreeItem[] }) {
  if (items.length === 0) return null
  return (
    <ul className="vrd-share-tree">
      {buildFileTree(items).map(node => (
        <Branch key={node.path} node={node} depth={0} {...controls} />
      ))}
    </ul>
  )
}

/**
 * React's CSSProperties type has no custom properties, hence the cast.
 */
const indented = (depth: number) => ({ '--depth': depth }) as CSSProperties

function Branch(props: BranchProps) {
  const { node, depth } = props
  // Folders start open. Closing one unmounts its children, so the folders below it are open again
  // when it is reopened.
  const [isOpen, setOpen] = useState(true)
  const isFolder = node.kind === 'directory'
  return (
    <li>
      <div className="vrd-share-tree-row" style={indented(depth)}>
        {isFolder ? (
          <button
            type="button"
            className="vrd-share-tree-twist"
            aria-label={node.name}
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          >
            <Icon name={isOpen ? 'ChevronDown' : 'ChevronRight'} size={14} />
          </button>
        ) : (
          <span className="vrd-share-tree-twist" />
        )}
        <RowContent {...props} isOpen={isOpen} />
      </div>
      {isFolder && isOpen && (
        <ul>
          {node.children.map(child => (
            <Branch {...props} key={child.path} node={child} depth={depth + 1} />
          ))}
          {node.children.length === 0 && (
            <li className="vrd-share-tree-row" style={indented(depth + 3)}>
              <small>空文件夹</small>
            </li>
          )}
        </ul>
      )}
    </li>
  )
}

function RowContent({
  node,
  selected,
  onToggle,
  disabled,
  actions,
  onOpen,
  isOpen,
}: BranchProps & { isOpen: boolean }) {
  // With 3 covered paths of which 2 are selected, tickOf gets 2 and 3. A click hands all 3 to
  // onToggle in one call, whatever their state was.
  const { path, kind, name, size, covered } = node
  const isFile = kind === 'file'
  const nameLook = { className: 'vrd-share-tree-name', title: path }
  return (
    <>
      {onToggle && (
        <Checkbox
          aria-label={`选择${isFile ? '文件' : '目录'}：${path}`}
          checked={tickOf(covered.filter(each => selected?.has(each)).length, covered.length)}
          disabled={disabled}
          onCheckedChange={choose => onToggle(covered, choose)}
        />
      )}
      <FileTypeIcon kind={kind} name={name} expanded={isOpen} />
      {isFile && onOpen ? (
        <button type="button" {...nameLook} disabled={disabled} onClick={() => onOpen(node)}>
          {name}
        </button>
      ) : (
        <span {...nameLook}>{name}</span>
      )}
      {isFile && size !== undefined && <small>{formatShareSize(size)}</small>}
      {actions?.(node)}
    </>
  )
}
