/*
 * Draws a project's files as a nested tree that loads page by page. A folder renders the entries
 * its listing holds, and an expanded directory renders another folder one level deeper, so the
 * recursion follows the store's `expanded` set. Each level reads its listing by path, and a click
 * goes back to the store, which changes the selection or the set and so redraws the rows. The row
 * itself takes plain props and no store, so other file lists can use it.
 */
import { type CSSProperties, memo, type RefObject, useRef } from 'react'
import type { ProjectFileEntry } from '../../../common/files/index.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { FileTreeIcon, fileWorkspaceClasses, PagedListSentinel, TreeDepthGuide, useStore } from '../../base/index.ts'
import { classNames } from '../../ui/index.ts'
import type { CloudFilesStore } from './cloud-files-store.ts'

interface TreeProps {
  files: CloudFilesStore
  shown: boolean
}

interface LevelProps extends TreeProps {
  viewport: RefObject<HTMLElement | null>
  depth: number
}

export function CloudFileTree(props: TreeProps) {
  const viewport = useRef<HTMLDivElement>(null)
  return (
    <div ref={viewport} className={fileWorkspaceClasses.tree}>
      <Folder {...props} viewport={viewport} depth={0} path="" />
    </div>
  )
}

function Folder({ path, ...level }: LevelProps & { path: string }) {
  const { listings } = level.files
  // Undefined until the directory has been read. Then neither entries nor sentinel are drawn, so
  // the first page has to be asked for elsewhere, as `toggleFolder` does.
  const listing = useStore(listings, state => state.listings.get(path))
  const busy = useStore(listings, ({ loading }) => loading.has(path))
  const offset = listing?.nextOffset ?? null
  return (
    <>
      {listing?.entries.map(entry => (
        <Entry key={entry.path} entry={entry} {...level} />
      ))}
      {offset !== null && (
        <PagedListSentinel
          offset={offset}
          busy={busy}
          viewport={level.viewport}
          resource={path}
          enabled={level.shown}
          load={() => listings.loadDirectory(path, offset)}
        />
      )}
    </>
  )
}

/**
 * `level` is spread into single props, so `memo` can skip an entry whose values are unchanged when
 * its folder gains a page. The entry still redraws through its own store subscriptions.
 */
const Entry = memo(function Entry({ entry, ...level }: LevelProps & { entry: ProjectFileEntry }) {
  const { files, depth } = level
  const { path, kind } = entry
  const selected = useStore(files, ({ activePath }) => activePath === path)
  // Undefined rather than false for anything but a directory, which leaves `aria-expanded` off its
  // row.
  const expanded = useStore(files, state => (kind === 'directory' ? state.expanded.has(path) : undefined))
  const choose = () => (kind === 'directory' ? files.toggleFolder(path) : files.open(path))
  return (
    <>
      <FileRow entry={entry} depth={depth} selected={selected} expanded={expanded} onChoose={choose} />
      {expanded && (
        <TreeDepthGuide depth={depth}>
          <Folder {...level} depth={depth + 1} path={path} />
        </TreeDepthGuide>
      )}
    </>
  )
})

interface FileRowProps {
  entry: ProjectFileEntry
  depth?: number
  selected: boolean
  expanded?: boolean
  onChoose: () => void
}

export function FileRow({ entry: { path, name, kind }, depth = 0, selected, expanded, onChoose }: FileRowProps) {
  return (
    <button
      type="button"
      className={classNames(fileWorkspaceClasses.row, selected && 'selected')}
      style={{ '--depth': depth } as CSSProperties}
      title={path}
      disabled={kind === 'link'}
      aria-current={selected}
      aria-expanded={expanded}
      onClick={onChoose}
    >
      <FileTreeIcon kind={kind} name={name} expanded={expanded} />
      <span className={fileWorkspaceClasses.label}>{withoutDirectionMarks(name)}</span>
    </button>
  )
}
