/*
 * Draws the file tree as directories and entries that nest in each other, each subscribed to just
 * the part of the stores that it shows. `FileTree` owns the scrolling element, the context menu
 * and the focus after a removal; clicks on rows go to the tree store and the documents. Further
 * pages are loaded by a sentinel below the entries read so far. While `shown` is false, scroll
 * positions are not recorded and scroll requests wait.
 */
import { type CSSProperties, type MouseEvent, memo, type RefObject, useEffect, useRef } from 'react'
import type { ProjectFileEntry } from '../../../common/files/index.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import {
  ExternalFileDragSource,
  FileTreeIcon,
  fileWorkspaceClasses,
  PagedListSentinel,
  TreeDepthGuide,
  useFocusAfterRemoval,
  useStore,
} from '../../base/index.ts'
import { classNames } from '../../ui/index.ts'
import { InlineNameEditor } from '../commands/inline-name-editor.tsx'
import { menuPoint } from '../commands/menu-point.ts'
import type { FileWorkbenchStore } from '../file-workbench-store.ts'
import type { FileTreeStore } from './file-tree-store.ts'
import { onSecondClick } from './on-second-click.ts'

interface FileTreeProps {
  files: FileWorkbenchStore
  shown: boolean
}

/**
 * Handed down unchanged from level to level, except for `depth`, which grows by one and sets the
 * indentation.
 */
interface LevelProps extends FileTreeProps {
  viewport: RefObject<HTMLElement | null>
  depth: number
}

export function FileTree({ files, shown }: FileTreeProps) {
  const viewport = useRef<HTMLDivElement>(null)
  useScrollRequests(files.tree, viewport, shown)
  useFocusAfterRemoval(viewport, selectedRowOrNext)

  function openMenu(event: MouseEvent<HTMLElement>) {
    // A name field keeps the browser's own menu.
    if (!(event.target instanceof Element) || event.target.closest('input')) return
    event.preventDefault()
    const row = event.target.closest<HTMLElement>('[data-file-path]')
    const point = menuPoint(event, row ?? event.currentTarget)
    // An empty path stands for the root, when the click hit no row.
    files.commands.openMenu({ of: 'tree', path: row?.dataset.filePath ?? '', ...point })
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears its rows, and the empty room stands for the root.
    <div
      ref={viewport}
      className={fileWorkspaceClasses.tree}
      onScroll={event => shown && files.tree.rememberScroll(event.currentTarget.scrollTop)}
      onContextMenu={openMenu}
    >
      <Directory files={files} shown={shown} viewport={viewport} depth={0} path="" />
    </div>
  )
}

/** The selected row is the new or renamed one, whose name field has gone. After a move to the trash there is none. */
function selectedRowOrNext(leaving: HTMLElement, tree: HTMLElement) {
  const rows = () => [...tree.querySelectorAll<HTMLElement>('[data-file-path]')]
  // Counted while the element is still in the tree, with name fields included, since one of them
  // may be what leaves. The returned function runs later on the rows that remain: if the row at
  // place 2 goes and none is selected, the one that followed it is now at 2, and after the last
  // row the new last one is taken.
  const place = [...tree.querySelectorAll('[data-file-path], input')].indexOf(leaving)
  return () => rows().find(row => row.ariaCurrent === 'true') ?? rows()[place] ?? rows().at(-1)
}

function Directory({ path, ...level }: LevelProps & { path: string }) {
  const { tree, commands, access } = level.files
  const listing = useStore(tree.listings, ({ listings }) => listings.get(path))
  const busy = useStore(tree.listings, ({ loading }) => loading.has(path))
  // One editor serves both modes: for `create` its path is the directory that gets the entry, for
  // `rename` the entry itself. That is why the mode is checked again before drawing.
  const editor = useStore(commands, ({ inlineEditor }) => (inlineEditor?.path === path ? inlineEditor : null))
  // Null before the first page has come as well as after the last, so no sentinel is drawn in
  // either case.
  const offset = listing?.nextOffset ?? null

  return (
    <>
      {editor?.mode === 'create' && (
        <InlineNameEditor key={editor.kind} commands={commands} editor={editor} depth={level.depth} />
      )}
      {listing?.entries.map(entry => (
        <Entry key={entry.path} entry={entry} {...level} />
      ))}
      {offset !== null && (
        <PagedListSentinel
          viewport={level.viewport}
          resource={JSON.stringify([access.projectId, tree.state.showHidden, path])}
          offset={offset}
          enabled={level.shown}
          busy={busy}
          load={() => tree.listings.loadDirectory(path, offset)}
        />
      )}
    </>
  )
}

/**
 * The level's props are passed one by one, so `memo` can compare them and skip rows whose entry
 * object is still the same.
 */
const Entry = memo(function Entry({ entry, ...level }: LevelProps & { entry: ProjectFileEntry }) {
  const { tree, documents, commands, access } = level.files
  const { path, name, kind } = entry
  const selected = useStore(tree, state => state.selected === path)
  // Undefined for a file, which leaves `aria-expanded` off its row.
  const expanded = useStore(tree, state => (kind === 'directory' ? state.expanded.has(path) : undefined))
  const editor = useStore(commands, ({ inlineEditor }) => (inlineEditor?.path === path ? inlineEditor : null))
  const dirty = useStore(documents, ({ tabs }) => tabs.some(tab => tab.path === path && tab.dirty))
  const source = { kind: 'project-file', projectId: access.projectId, relativePath: path } as const

  // A directory opens or closes with each click. A file opens at once, and a second click opens it
  // as fixed. That click is awaited on the window, because opening may move the row from under the
  // pointer. A click from the keyboard has a `detail` of 0 and so waits for no second one.
  function choose({ detail }: MouseEvent) {
    tree.select(path)
    if (kind === 'directory') tree.toggle(path)
    if (kind !== 'file') return
    void documents.openFile(path)
    if (detail === 1) onSecondClick(() => void documents.openFile(path, { fixed: true }))
  }

  // Renaming replaces only the row; the content of an open directory stays below the name field.
  return (
    <>
      {editor?.mode === 'rename' ? (
        <InlineNameEditor commands={commands} editor={editor} depth={level.depth} />
      ) : (
        <ExternalFileDragSource source={source} enabled={kind === 'file'} dirty={dirty}>
          <button
            type="button"
            className={classNames(fileWorkspaceClasses.row, selected && 'selected')}
            style={{ '--depth': level.depth } as CSSProperties}
            title={path}
            data-file-path={path}
            aria-current={selected}
            aria-expanded={expanded}
            onClick={choose}
          >
            <FileTreeIcon kind={kind} name={name} expanded={expanded} />
            <span className={fileWorkspaceClasses.label}>{withoutDirectionMarks(name)}</span>
          </button>
        </ExternalFileDragSource>
      )}
      {expanded && (
        <TreeDepthGuide depth={level.depth}>
          <Directory {...level} depth={level.depth + 1} path={path} />
        </TreeDepthGuide>
      )}
    </>
  )
})

/** A hidden tree can't be scrolled, so a wish waits until it shows. */
function useScrollRequests(tree: FileTreeStore, viewport: RefObject<HTMLElement | null>, shown: boolean): void {
  const requestId = useStore(tree, state => state.scrollRequest.id)
  // Starts at the id of the initial state, which therefore counts as handled.
  const handledId = useRef(0)

  // Also runs when the tree is shown again. With no new request it then puts back the remembered
  // scroll position.
  useEffect(() => {
    const element = viewport.current
    if (!element || !shown) return
    const frame = requestAnimationFrame(() => {
      const path = handledId.current === requestId ? undefined : tree.state.scrollRequest.path
      // Noted inside the frame, so a request whose frame was cancelled is still open the next
      // time.
      handledId.current = requestId
      if (path === undefined) element.scrollTop = tree.scrollTop
      else element.querySelector(`[data-file-path="${CSS.escape(path)}"]`)?.scrollIntoView({ block: 'nearest' })
    })
    return () => cancelAnimationFrame(frame)
  }, [tree, viewport, shown, requestId])
}
