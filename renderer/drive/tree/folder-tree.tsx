/*
 * Draws the drive's folders and files as a tree that is read level by level. FolderTree owns the
 * store for one folder's content and draws a row per node; an expanded folder row mounts another
 * FolderTree beneath itself, with its own path as ancestors. Selection lives in the page's listing
 * store, which a click changes through page.navigate, while expansion is local to each folder row.
 * A folder that comes onto the selected path opens by itself, so the tree follows navigation from
 * elsewhere.
 */
import { type ComponentProps, type CSSProperties, memo, useEffect, useMemo, useState } from 'react'
import type { DriveNode } from '../../../common/drive/index.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { classNames, Icon } from '../../ui/index.ts'
import { type ListingState, selectPath } from '../listing/listing-store.ts'
import { type DrivePath, folderIdOf, foldersFirst, pathInto } from '../nodes/drive-path.ts'
import { NodeIcon } from '../nodes/node-icon.tsx'
import { openContextMenu } from '../page/context-menu.tsx'
import type { DrivePageStore } from '../page/drive-page-store.ts'
import { useBusy } from '../page/use-page-status.ts'
import { handleTreeKey } from './tree-keys.ts'
import { TreeLevelStore } from './tree-level-store.ts'

/**
 * The most nodes to ask for at a time; more come on request while there is a cursor.
 */
const pageSize = 200

interface LevelProps {
  page: DrivePageStore
  /** Down to the folder whose content this level shows. */
  ancestors: DrivePath
}

interface RowProps extends LevelProps {
  /**
   * Its parent folder is the last of ancestors, which does not include the node itself.
   */
  node: DriveNode
  /**
   * Read once per level and passed down, so the rows need no subscription of their own for it.
   */
  busy: boolean
}

/** Whether this folder, or the root for null, is what the user has chosen last. */
export function isShowing(state: ListingState, folderId: string | null): boolean {
  // A selected file takes the mark away from its folder, so folder and file are not highlighted
  // together.
  return !state.recycled && !state.selectedFile && folderIdOf(selectPath(state)) === folderId
}

/** One level of the tree. It is read when its folder is expanded, and forgotten when that is collapsed. */
export function FolderTree({ page, ancestors }: LevelProps) {
  const level = useOwnedStore(() => {
    // Read here once and not followed: a change of scope needs a new tree, which the sidebar
    // brings about with a key. For the root there is no last ancestor, and parent_id is undefined.
    const { scope } = page.listing.state
    return new TreeLevelStore(page.api, { parent_id: ancestors.at(-1)?.id, status: 'active', scope, limit: pageSize })
  })
  const { nodes, cursor, loading, failed } = useStore(level)
  const busy = useBusy(page)
  // Each mounted level reloads itself on the page's refresh notice. Collapsed folders have no
  // level and are read when they are next expanded.
  useEffect(() => page.notices.on('refresh', () => void level.reload()), [page, level])

  // A service that listed a folder within itself would make the tree endless.
  const shown = foldersFirst(nodes).filter(node => !ancestors.some(({ id }) => id === node.id))
  // Only the outermost level is the tree; nested ones are groups within it.
  const role = ancestors.length === 0 ? { role: 'tree', 'aria-label': '文件夹目录树' } : { role: 'group' }
  // The depth goes to the stylesheet as the number of ancestors, 0 for the root level. After a
  // failure the retry note takes the place of the one that loads more, so the two are not offered
  // side by side.
  return (
    <div {...role} style={{ '--tree-depth': ancestors.length } as CSSProperties}>
      {shown.map(node => {
        const Row = node.kind === 'folder' ? FolderTreeRow : FileTreeRow
        return <Row key={node.id} page={page} ancestors={ancestors} node={node} busy={busy} />
      })}
      {loading && <Message className="vrd-drive-late">加载内容…</Message>}
      {failed && <Message onClick={() => level.reload()}>目录加载失败，重试</Message>}
      {!loading && !failed && nodes.length === 0 && <Message>空文件夹</Message>}
      {cursor && !failed && (
        <Message disabled={loading || busy} onClick={() => level.loadMore()}>
          加载更多
        </Message>
      )}
    </div>
  )
}

const FolderTreeRow = memo(function FolderTreeRow({ page, ancestors, node, busy }: RowProps) {
  // Kept the same between renders because it becomes the ancestors of the rows below, which are
  // memoised and would otherwise render again each time.
  const path = useMemo(() => pathInto(ancestors, node), [ancestors, node])
  const selected = useStore(page.listing, state => isShowing(state, node.id))
  // True for the selected folder and for those that lead to it.
  const isOnPath = useStore(page.listing, state => selectPath(state).some(({ id }) => id === node.id))
  const [expanded, setExpanded] = useState(isOnPath)
  // Acts only when isOnPath changes. The user can therefore collapse a folder that is on the path,
  // and one that leaves the path stays as it is.
  useEffect(() => {
    if (isOnPath) setExpanded(true)
  }, [isOnPath])

  // A click always navigates, and toggles only a folder that is already on the path. Open and on
  // the path, it closes; open but elsewhere, it stays open and is merely selected; closed, it
  // opens in both cases.
  function choose() {
    // A folder that comes onto the path opens in any case.
    setExpanded(!expanded || !isOnPath)
    page.navigate(path)
  }

  return (
    <>
      <TreeRow
        node={node}
        expanded={expanded}
        aria-selected={selected}
        disabled={busy}
        onClick={choose}
        onKeyDown={event => handleTreeKey(event, { expanded, setExpanded })}
        onContextMenu={event => openContextMenu(page, event, { node, path })}
      />
      {expanded && <FolderTree page={page} ancestors={path} />}
    </>
  )
})

const FileTreeRow = memo(function FileTreeRow({ page, ancestors, node, busy }: RowProps) {
  const selected = useStore(page.listing, state => state.selectedFile === node.id)

  // A file is not a step in the path: the page goes to the folder that holds it, with the file as
  // the selection, and then previews it.
  function choose() {
    page.navigate(ancestors, { selectedFile: node.id })
    page.preview(node)
  }

  return (
    <TreeRow
      node={node}
      aria-selected={selected}
      disabled={busy}
      onClick={choose}
      onKeyDown={handleTreeKey}
      onContextMenu={event => openContextMenu(page, event, { node, path: ancestors })}
    />
  )
})

/**
 * For a file expanded is undefined, so aria-expanded is left off and no arrow is drawn, though its
 * column remains to keep names aligned. The tooltip has the name as it is, the visible text the
 * one without direction marks.
 */
function TreeRow({ node, expanded, ...button }: { node: DriveNode; expanded?: boolean } & ComponentProps<'button'>) {
  return (
    <button type="button" role="treeitem" className="vrd-row" title={node.name} aria-expanded={expanded} {...button}>
      <span className="vrd-row-twist">
        {node.kind === 'folder' && <Icon name={expanded ? 'ChevronDown' : 'ChevronRight'} size={14} />}
      </span>
      <span className="vrd-row-mark">
        <NodeIcon node={node} expanded={expanded} />
      </span>
      <span className="vrd-row-text">{withoutDirectionMarks(node.name)}</span>
    </button>
  )
}

/** A tree may hold nothing but items, so a level's notes are items too. One without an action is disabled. */
function Message({ className, ...button }: ComponentProps<'button'>) {
  // The caller's props come last, so a disabled flag they pass, as the note that loads more does,
  // overrides the one derived from onClick.
  return (
    <button
      type="button"
      role="treeitem"
      className={classNames('vrd-drive-tree-message', className)}
      disabled={!button.onClick}
      onKeyDown={handleTreeKey}
      {...button}
    />
  )
}
