import { type CSSProperties, type RefObject, useEffect, useMemo, useState } from 'react'
import { keepUnchanged } from '../../base/index.ts'
import { DataTable } from './data-table.tsx'
import { columnEdgesOf, columnsNear, rowHeightPx, rowsNear, type ScrollView, stepPx } from './table-window.ts'

interface LargeTableProps {
  /** The header first. */
  table: string[][]
  scroller: RefObject<HTMLElement | null>
}

/** A box of the whole table's size, with only the cells near the view in it. */
export function LargeTable({ table, scroller }: LargeTableProps) {
  const edges = useMemo(() => columnEdgesOf(table), [table])
  const view = useScrollView(scroller)
  const [firstRow, endRow] = rowsNear(view)
  const [firstColumn, endColumn] = columnsNear(view, edges)
  const [header = [], ...rows] = table.map(row => row.slice(firstColumn, endColumn))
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
      <DataTable header={header} rows={rows.slice(firstRow, endRow)} widths={widths} />
    </div>
  )
}

function useScrollView(scroller: RefObject<HTMLElement | null>): ScrollView {
  const [view, setView] = useState({ left: 0, top: 0, width: 0, height: 0 })

  useEffect(() => {
    const element = scroller.current
    if (!element) return
    const inSteps = (pixels: number) => pixels - (pixels % stepPx)
    const measure = () => {
      const { scrollLeft, scrollTop, clientWidth: width, clientHeight: height } = element
      setView(before => keepUnchanged(before, { left: inSteps(scrollLeft), top: inSteps(scrollTop), width, height }))
    }
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    element.addEventListener('scroll', measure)
    return () => {
      observer.disconnect()
      element.removeEventListener('scroll', measure)
    }
  }, [scroller])

  return view
}
