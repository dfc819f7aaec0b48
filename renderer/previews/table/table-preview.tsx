import { memo, useRef } from 'react'
import { DataTable } from './data-table.tsx'
import { findFigureColumns } from './figure-columns.ts'
import { LargeTable } from './large-table.tsx'
import { maxCsvRows, parseCsvRows } from './parse-csv-rows.ts'

/** A table that stands whole can be selected whole. But a count matrix of 100,000 cells takes seconds to lay out. */
const mostCellsDrawnWhole = 10_000

export const TablePreview = memo(function TablePreview({ text }: { text: string }) {
  const scroller = useRef<HTMLElement>(null)
  const table = parseCsvRows(text)
  const [header = [], ...rows] = table
  const figures = findFigureColumns(table)
  const isLarge = table.reduce((cells, row) => cells + row.length, 0) > mostCellsDrawnWhole
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
    <section ref={scroller} className="vrd-table-scroll" aria-label="表格预览" tabIndex={0}>
      <p className="vrd-muted">表格预览，最多 {maxCsvRows} 行；完整内容保留在原文件。</p>
      {isLarge ? (
        <LargeTable table={table} figures={figures} scroller={scroller} />
      ) : (
        <DataTable header={header} rows={rows} figures={figures} />
      )}
    </section>
  )
})
