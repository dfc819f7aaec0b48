// biome-ignore-all lint/suspicious/noArrayIndexKey: a cell has no identity but its place.

interface DataTableProps {
  header: string[]
  rows: string[][]
  /** Whether each column holds figures, which then stand at its right edge. */
  figures: boolean[]
  /** In pixels. Without them the columns follow their content. */
  widths?: number[]
}

export function DataTable({ header, rows, figures, widths }: DataTableProps) {
  const typeOf = (column: number) => (figures[column] ? 'number' : undefined)
  const width = widths?.reduce((sum, each) => sum + each, 0)
  return (
    <table className="vrd-table vrd-data-table" style={widths && { tableLayout: 'fixed', width }}>
      {widths && (
        <colgroup>
          {widths.map((each, column) => (
            <col key={column} style={{ width: each }} />
          ))}
        </colgroup>
      )}
      <thead>
        <tr>
          {header.map((field, column) => (
            <th key={column} data-type={typeOf(column)}>
              {field}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((row, line) => (
          <tr key={line}>
            {row.map((field, column) => (
              <td key={column} data-type={typeOf(column)}>
                {field}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  )
}
