// biome-ignore-all lint/suspicious/noArrayIndexKey: a cell has no identity but its place.
import { memo } from 'react'
import { maxCsvRows, parseCsvRows } from './parse-csv-rows.ts'

export const TablePreview = memo(function TablePreview({ text }: { text: string }) {
  const [header = [], ...rows] = parseCsvRows(text)
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
    <section className="vrd-table-scroll" aria-label="表格预览" tabIndex={0}>
      <p className="vrd-muted">表格预览，最多 {maxCsvRows} 行；完整内容保留在原文件。</p>
      <table className="vrd-table vrd-data-table">
        <thead>
          <tr>
            {header.map((field, column) => (
              <th key={column}>{field}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, line) => (
            <tr key={line}>
              {row.map((field, column) => (
                <td key={column}>{field}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </section>
  )
})
