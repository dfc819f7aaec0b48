export interface Column {
  name: string
  cells: string[]
}

export interface NumberColumn {
  name: string
  /** One for each row; nothing where the cell is empty. */
  values: (number | undefined)[]
}

export interface Table {
  rowCount: number
  columns: Column[]
}

const missing = /^(|NA|N\/A|NaN|-)$/i
const numberPattern = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i

/** Reads comma- or tab-separated text whose first row names the columns. */
export function parseTable(text: string, { isCut }: { isCut: boolean }): Table {
  const [names = [], ...rows] = rowsOf(text.replace(/^\uFEFF/, '')).filter(row => row.some(Boolean))
  // The last row of a cut file may end in the middle of a number.
  if (isCut) rows.pop()
  const columns = names.map((name, index) => ({
    name: name || `第 ${index + 1} 列`,
    cells: rows.map(row => row[index] ?? ''),
  }))
  return { rowCount: rows.length, columns }
}

function rowsOf(text: string): string[][] {
  const separator = /^[^\n]*\t/.test(text) ? '\t' : ','
  const cell = new RegExp(`(?:"((?:[^"]|"")*)"|([^${separator}\\r\\n]*))(${separator}|\\r\\n?|\\n|$)`, 'g')
  const rows: string[][] = [[]]
  for (const [, inQuotes, bare = '', end] of text.matchAll(cell)) {
    rows.at(-1)?.push((inQuotes?.replaceAll('""', '"') ?? bare).trim())
    if (end !== separator) rows.push([])
  }
  return rows
}

/** Nothing unless the column holds numbers, and only numbers. */
export function asNumbers({ name, cells }: Column): NumberColumn | undefined {
  const given = cells.filter(cell => !missing.test(cell))
  if (given.length === 0 || !given.every(cell => numberPattern.test(cell) && Number.isFinite(Number(cell))))
    return undefined
  return { name, values: cells.map(cell => (missing.test(cell) ? undefined : Number(cell))) }
}

export function summaryOf(values: NumberColumn['values']) {
  const given = values.filter(value => value !== undefined)
  const sumOf = (term: (value: number) => number) => given.reduce((sum, value) => sum + term(value), 0)
  const count = given.length
  const mean = sumOf(value => value) / count
  const deviation = Math.sqrt(sumOf(value => (value - mean) ** 2) / (count - 1))
  return { count, mean, deviation, least: Math.min(...given), most: Math.max(...given) }
}

const numberFormat = new Intl.NumberFormat('en', {
  maximumSignificantDigits: 4,
  maximumFractionDigits: 0,
  roundingPriority: 'morePrecision',
  useGrouping: false,
})

/** Four significant digits, and never fewer than the whole part has. */
export function shown(value: number): string {
  return Number.isFinite(value) ? numberFormat.format(value) : '—'
}
