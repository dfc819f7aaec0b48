/*
 * Renders the side panel of the drive page: a refresh button, the scope tabs, the root row with
 * the folder tree below it, and the recycle bin for the owned scope. It keeps no state of its own.
 * What is marked as current comes from the listing store, and clicks go to the page, whose changes
 * to the listing then move the marks. While the page is busy its buttons are disabled.
 */
import { memo } from 'react'
import { useStore } from '../../base/index.ts'
import { Icon, IconButton, RowButton } from '../../ui/index.ts'
import { selectPath } from '../listing/listing-store.ts'
import { rootNames, scopes } from '../nodes/drive-path.ts'
import { openContextMenu } from '../page/context-menu.tsx'
import type { DrivePageStore } from '../page/drive-page-store.ts'
import { useBusy } from '../page/use-page-status.ts'
import { FolderTree, isShowing } from './folder-tree.tsx'

export const sidebarId = 'cloud-directory-tree'

/**
 * One constant array, so the memoised rows get the same ancestors on each render and can skip
 * rendering again.
 */
const rootPath = [] as const

/**
 * Without a width the inline style sets nothing.
 */
export const DriveSidebar = memo(function DriveSidebar({ page, width }: { page: DrivePageStore; width?: number }) {
  const { listing } = page
  const scope = useStore(listing, state => state.scope)
  const recycled = useStore(listing, state => state.recycled)
  // Null stands for the root. It is false while the recycle bin is shown or a file is selected, so
  // the root row and the recycle bin row are not marked together.
  const isAtRoot = useStore(listing, state => isShowing(state, null))
  const busy = useBusy(page)
  // The tree is keyed by scope because a level reads the scope only when its store is made; a new
  // key builds the tree afresh. A context menu on the empty room is opened for the path that is
  // selected, and one on the root row for the root.
  return (
    <aside id={sidebarId} className="vrd-side vrd-drive-side" style={{ width }}>
      <header className="vrd-bar">
        <h2>文件目录</h2>
        <span className="vrd-spacer" />
        <IconButton label="刷新云盘" title="刷新目录" icon="RefreshCw" disabled={busy} onClick={() => page.refresh()} />
      </header>
      <div className="vrd-segmented" role="tablist" aria-label="云盘范围">
        {scopes.map(({ value, label }) => (
          <button
            key={value}
            type="button"
            role="tab"
            aria-selected={value === scope}
            disabled={busy}
            onClick={() => page.changeScope(value)}
          >
            {label}
          </button>
        ))}
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the empty room stands for the folder that is shown. */}
      <div
        className="vrd-side-scroll"
        onContextMenu={event => openContextMenu(page, event, { path: selectPath(listing.state) })}
      >
        <RowButton
          mark={<Icon name="House" />}
          current={isAtRoot}
          disabled={busy}
          onClick={() => page.navigate(rootPath)}
          onContextMenu={event => openContextMenu(page, event, { path: rootPath })}
        >
          {rootNames[scope]}
        </RowButton>
        <FolderTree key={scope} page={page} ancestors={rootPath} />
      </div>
      {scope === 'owned' && (
        <footer>
          <RowButton
            mark={<Icon name="Trash2" />}
            current={recycled}
            disabled={busy}
            onClick={() => page.navigate(rootPath, { recycled: true })}
          >
            回收站
          </RowButton>
        </footer>
      )}
    </aside>
  )
})
