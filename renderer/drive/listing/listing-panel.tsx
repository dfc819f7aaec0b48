/*
 * Puts the file list together: toolbar, filters, failure notice, rows and status bar. The page's
 * listing store supplies the items and its operations store the running work and the error. The
 * panel measures its own width to decide how the rows show their actions, and it owns the scroller
 * that the table and the hook for the selected row share. Hiding it sets an attribute and leaves
 * the components mounted.
 */
import { type MouseEvent, useRef } from 'react'
import { useFocusAfterRemoval, useMeasuredWidth, useStore } from '../../base/index.ts'
import { Button, EmptyState, RetryNotice, SearchInput, Segmented } from '../../ui/index.ts'
import { openContextMenu } from '../page/context-menu.tsx'
import type { DrivePageStore } from '../page/drive-page-store.ts'
import { useBusy, usePageStatus } from '../page/use-page-status.ts'
import { Waiting } from '../page/waiting.tsx'
import { selectListingKey } from '../view/use-scroll-memory.ts'
import { DriveToolbar } from './drive-toolbar.tsx'
import { type ListingState, selectPath } from './listing-store.ts'
import { ListingTable } from './listing-table.tsx'
import { useSelectedRowInView } from './use-selected-row-in-view.ts'

/** From here on a row has room for all its actions. */
const wideFromPx = 832

const kindFilters = [
  { value: '', label: '全部' },
  { value: 'file', label: '文件' },
  { value: 'folder', label: '文件夹' },
] as const

export function ListingPanel({ page, hidden }: { page: DrivePageStore; hidden: boolean }) {
  const { listing } = page
  const { busyKind, error } = useStore(page.operations)
  const { blocked } = usePageStatus(page)
  const { count, loading, hasMore } = useStore(listing, selectProgress)
  const listingKey = useStore(listing, selectListingKey)
  // While there are more pages the count covers just what was loaded, and the suffix says so: 50
  // items and a cursor give 50 个项目（已加载）.
  const total = `${count} 个项目${hasMore ? '（已加载）' : ''}`
  const panel = useRef<HTMLDivElement>(null)
  // The bound is included: 832 pixels are wide, 831 are not.
  const isWide = useMeasuredWidth(panel, 0) >= wideFromPx
  const scroller = useRef<HTMLDivElement>(null)
  useSelectedRowInView(listing, scroller)
  useFocusAfterRemoval(panel, rowInPlaceOf)

  // Clicks within a table row are left alone, so the folder's menu opens from the empty room. The
  // path is read at the moment of the click.
  function openFolderMenu(event: MouseEvent) {
    const isOnRow = event.target instanceof Element && event.target.closest('tr')
    if (!isOnRow) openContextMenu(page, event, { path: selectPath(listing.state) })
  }

  return (
    <div ref={panel} className="vrd-drive-listing" hidden={hidden}>
      <DriveToolbar page={page} />
      <Filters page={page} />
      {error && (
        <RetryNotice data-flush="" disabled={blocked} onRetry={() => page.refresh()}>
          {error}
        </RetryNotice>
      )}
      {busyKind && busyKind !== 'download' && <Waiting>正在处理，请稍候…</Waiting>}
      {/* Each folder gets a new scroller: emptying the old one would be remembered as a scroll to the top. */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the empty room stands for the folder. */}
      <div key={listingKey} ref={scroller} className="vrd-table-scroll vrd-drive-rows" onContextMenu={openFolderMenu}>
        <ListingTable page={page} isWide={isWide} scroller={scroller} />
        {loading && <Waiting>正在加载文件…</Waiting>}
        {!loading && count === 0 && !error && <EmptyListing page={page} />}
      </div>
      <footer className="vrd-status-bar">
        {/* After a failed reading, nothing isn't zero. */}
        <span>{loading ? '加载中…' : (count > 0 || !error) && total}</span>
        {hasMore && (
          <Button variant="ghost" size="sm" disabled={blocked} onClick={() => listing.loadMore()}>
            加载更多
          </Button>
        )}
      </footer>
    </div>
  )
}

/** For a row that goes into the recycle bin, for example. */
function rowInPlaceOf(leaving: HTMLElement) {
  const row = leaving.closest('tr')
  const rows = row?.closest('tbody')?.rows
  // The place is noted while the row is still there, but looked up later, when the live rows have
  // closed the gap. If row 2 of 5 leaves, the next one has moved to 2 and gets the focus. If the
  // last leaves, place 4 is empty and the new last row is taken. With no rows left there is
  // nothing to focus.
  const index = row?.sectionRowIndex ?? 0
  return () => (rows?.[index] ?? rows?.[rows.length - 1])?.querySelector<HTMLElement>('button:enabled')
}

/**
 * A cursor means that another page can be loaded.
 */
function selectProgress({ items, loading, cursor }: ListingState) {
  return { count: items.length, loading, hasMore: cursor !== undefined }
}

/**
 * The field shows searchText as it is typed, whereas the texts for an empty list go by query.
 */
function Filters({ page }: { page: DrivePageStore }) {
  const { listing } = page
  const { searchText, kind, recycled } = useStore(listing)
  const busy = useBusy(page)
  const label = recycled ? '搜索回收站' : '搜索当前目录'
  return (
    <div className="vrd-tools vrd-drive-filters">
      <SearchInput
        aria-label={label}
        placeholder={label}
        value={searchText}
        disabled={busy}
        onChange={event => listing.search(event.target.value)}
        onClear={() => listing.clearSearch()}
      />
      <Segmented
        aria-label="文件类型"
        options={kindFilters}
        value={kind}
        disabled={busy}
        onChange={chosen => listing.filter(chosen)}
      />
    </div>
  )
}

function EmptyListing({ page: { listing } }: { page: DrivePageStore }) {
  const state = useStore(listing)
  // The texts come as a tuple in this order.
  const [icon, heading, advice] = emptyTexts(state)
  return (
    <EmptyState icon={icon} heading={heading}>
      <p>{advice}</p>
      {(state.query || state.kind) && <Button onClick={() => listing.clearFilters()}>清除筛选</Button>}
    </EmptyState>
  )
}

/**
 * The query is checked first, so a search without matches in the recycle bin doesn't claim that
 * the bin is empty. The const assertions keep the icon names as literals instead of widening them
 * to string.
 */
function emptyTexts({ query, recycled }: ListingState) {
  if (query) return ['Search', '没有找到匹配的文件', '试试其他名称，或清除筛选条件。'] as const
  if (recycled) return ['Trash2', '回收站为空', '移入回收站的文件会显示在这里。'] as const
  return ['FolderOpen', '此目录还没有文件', '上传文件或新建文件夹，开始整理你的资料。'] as const
}
