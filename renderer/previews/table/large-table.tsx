/*
 * Draws a window of a large table inside a box that has the size of the whole. The scroll position
 * picks a span of rows and one of columns, the cells are cut to both, and padding moves them to
 * their place.
 */
import { type CSSProperties, type RefObject, useMemo } from 'react'
import { useScrollView } from '../../base/index.ts'
import { DataTable } from './data-table.tsx'
import { columnEdgesOf, columnsNear, rowHeightPx, rowsNear, stepPx } from './table-window.ts'

interface LargeTableProps {
  /** The header first. */
  table: string[][]
  figures: boolean[]
  scroller: RefObject<HTMLElement | null>
}

/** A box of the whole table's size, with only the cells near the view in it. */
export function LargeTable({ table, figures, scroller }: LargeTableProps) {
  const edges = useMemo(() => columnEdgesOf(table), [table])
  const view = useScrollView(scroller, stepPx)
  const [firstRow, endRow] = rowsNear(view)
  const [firstColumn, endColumn] = columnsNear(view, edges)
  // Columns are cut from the header and the rows alike. The row span is applied later, to the rows
  // without their header.
  const [header = [], ...rows] = table.map(row => row.slice(firstColumn, endColumn))
  // Edges are running sums, so a width is an edge less the one before. With edges 0, 50, 120, 200
  // and columns 1 to 3, the widths are 70 and 80.
  const widths = edges.slice(firstColumn + 1, endColumn + 1).map((end, at) => end - (edges[firstColumn + at] ?? 0))
  const place = {
    '--vrd-size-row': `${rowHeightPx}px`,
    width: edges.at(-1),
    height: table.length * rowHeightPx,
    paddingLeft: edges[firstColumn],
    paddingTop: firstRow * rowHeightPx,
  }
  return (
    <div className="vrd-large-table" style={place as CSSProperties}>
      <DataTable
        header={header}
        rows={rows.slice(firstRow, endRow)}
        figures={figures.slice(firstColumn, endColumn)}
        widths={widths}
      />
    </div>
  )
}
