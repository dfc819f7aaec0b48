/*
 * Draws the current rows of the drive as a table in which only those near the scroll position
 * exist as elements. ListingTable reads the listing store and the page status, works out the
 * window of rows and hands each Row its own values, so that the memoized Row can skip drawing
 * while its props stay the same. A Row keeps no state: ticking, opening and previewing go back
 * through the page, and the changed stores bring new props down.
 */
import { type CSSProperties, memo, type RefObject } from 'react'
import type { DriveNode } from '../../../common/drive/index.ts'
import { formatUtcMinute } from '../../../lib/pure/format-utc-minute.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { useScrollView, useStore } from '../../base/index.ts'
import { Checkbox } from '../../ui/index.ts'
import { pathInto } from '../nodes/drive-path.ts'
import { NodeIcon } from '../nodes/node-icon.tsx'
import { formatCompactBytes } from '../nodes/node-labels.ts'
import { mayEdit } from '../nodes/rights.ts'
import { openContextMenu } from '../page/context-menu.tsx'
import type { DrivePageStore } from '../page/drive-page-store.ts'
import { rowActions } from '../page/node-actions.ts'
import { type PageStatus, usePageStatus } from '../page/use-page-status.ts'
import { DriveActionsMenu } from './drive-actions-menu.tsx'
import { mostTicked, selectPath } from './listing-store.ts'
import { rowElementId } from './row-element.ts'
import { rowHeightPx, rowsNear, stepPx } from './row-window.ts'

interface ListingTableProps {
  page: DrivePageStore
  isWide: boolean
  scroller: RefObject<HTMLElement | null>
}

interface RowProps extends Omit<ListingTableProps, 'scroller'> {
  node: DriveNode
  index: number
  status: PageStatus
  selected: boolean
  ticked: boolean
  /** As many rows are ticked as may be. */
  isFull: boolean
}

/** Only the rows near the view are drawn. The body keeps the room of the others. */
export function ListingTable({ page, isWide, scroller }: ListingTableProps) {
  const { items, selectedFile, ticked } = useStore(page.listing)
  const status = usePageStatus(page)
  // Start is inclusive, end exclusive. For 200 rows, a view of height 720 at top 3600 gives 50 and
  // 170: rows 100 to 119 are in view, with 50 more drawn on either side.
  const [start, end] = rowsNear(useScrollView(scroller, stepPx), items.length)
  // The room above, the drawn rows and the room below have to add up to the height of the whole
  // list, or the scrollbar would jump as the window moves. In the example above that is 1800px
  // above and, for the 30 rows left, 1080px below.
  const room = {
    '--row-height': `${rowHeightPx}px`,
    '--room-above': `${start * rowHeightPx}px`,
    '--room-below': `${(items.length - end) * rowHeightPx}px`,
  }
  // The row count and row indexes speak of the whole list, the head included, as assistive
  // technology can't count rows that aren't drawn.
  return (
    <table className="vrd-table" style={room as CSSProperties} aria-rowcount={items.length + 1}>
      <thead>
        <tr aria-rowindex={1}>
          <th data-fit>
            <span className="vrd-visually-hidden">选择</span>
          </th>
          <th>文件名</th>
          <th data-type="number">大小</th>
          <th className="vrd-drive-time">修改时间</th>
          <th data-fit data-type="number">
            操作
          </th>
        </tr>
      </thead>
      <tbody>
        {items.slice(start, end).map((node, at) => (
          <Row
            key={node.id}
            page={page}
            isWide={isWide}
            node={node}
            index={start + at}
            status={status}
            selected={node.id === selectedFile}
            ticked={ticked.includes(node.id)}
            isFull={ticked.length >= mostTicked}
          />
        ))}
      </tbody>
    </table>
  )
}

/**
 * The index is the place in the whole list, and aria-rowindex adds 2 because it starts at 1 and
 * the head has that. Since ticked and isFull come as booleans, ticking one row leaves the others'
 * values alone, until the limit is reached or left and isFull changes for all drawn rows.
 */
const Row = memo(function Row({ page, node, index, status, selected, ticked, isFull, isWide }: RowProps) {
  const { scope, recycled, busy } = status
  const isFolder = node.kind === 'folder'
  // Read from the store when it is called, not while drawing: a Row isn't told of path changes, so
  // a path kept from its last drawing could be stale. A file gives the path of the folder that
  // lists it.
  const ownPath = () => (isFolder ? pathInto(selectPath(page.listing.state), node) : selectPath(page.listing.state))
  const name = (
    <>
      <NodeIcon node={node} />
      <span>{withoutDirectionMarks(node.name)}</span>
    </>
  )
  // At the limit a ticked row keeps its checkbox enabled, or nothing could be unticked here. A
  // recycled folder has plain text for a name, as it can't be entered.
  return (
    <tr
      id={rowElementId(node.id)}
      aria-rowindex={index + 2}
      aria-selected={selected || ticked}
      onContextMenu={event => openContextMenu(page, event, { node, path: ownPath() })}
    >
      <td data-fit>
        <Checkbox
          aria-label={`选择 ${node.name}`}
          checked={ticked}
          disabled={busy || recycled || !mayEdit(scope, node) || (isFull && !ticked)}
          onCheckedChange={isTicked => page.listing.tick(node.id, isTicked)}
        />
      </td>
      <td>
        {isFolder && recycled ? (
          <span className="vrd-drive-name">{name}</span>
        ) : (
          <button
            type="button"
            className="vrd-drive-name"
            title={node.name}
            disabled={isFolder && busy}
            onClick={() => (isFolder ? page.navigate(ownPath()) : page.preview(node))}
          >
            {name}
          </button>
        )}
      </td>
      <td data-type="number">{isFolder ? '—' : formatCompactBytes(node.size_bytes)}</td>
      <td className="vrd-drive-time">{formatUtcMinute(node.updated_at, '—')}</td>
      <td data-fit>
        <DriveActionsMenu page={page} name={node.name} actions={rowActions(page, node, status)} isWide={isWide} />
      </td>
    </tr>
  )
})
