/**
 * Splits pipe tables into cells and mends rows whose width doesn't fit their head. The repair
 * walks the lines once and remembers the current table, whose head sets the width for the rows
 * below. The small tests and builders are shared with the other preparation steps, so a change in
 * what counts as a cell or a delimiter row reaches those too.
 */
const checkboxTokens = ['口', '☐', '[ ]', '[]']

export function isCheckbox(cell: string): boolean {
  return checkboxTokens.includes(cell.trim())
}

export function isTableLine(line: string): boolean {
  return /^\s*\|/.test(line)
}

export function tableRow(cells: string[]): string {
  return `| ${cells.map(cell => cell.trim()).join(' | ')} |`
}

/** Gives the delimiter row and the longer body rows of each table the width of its head. */
export function repairTableRows(text: string): string {
  const lines = text.split('\n')
  // Any line that isn't a table row clears this, as does a delimiter row that isn't directly below
  // the head. The next row of two or more cells then starts a new table.
  let table: { head: number; width: number } | undefined
  for (const [index, line] of lines.entries()) {
    const cells = cellsOf(line)
    if (!cells) table = undefined
    else if (!isDelimiterRow(cells)) {
      if (table) lines[index] = fitBodyRow(line, cells, table.width)
      else if (cells.length >= 2) table = { head: index, width: cells.length }
    } else if (table?.head !== index - 1) table = undefined
    else if (cells.length !== table.width) lines[index] = indentOf(line) + tableRow(Array(table.width).fill('---'))
  }
  return lines.join('\n')
}

/** An escaped pipe, as in `\|log2FC\|`, is part of its cell. */
export const splitAtPipes = (line: string): string[] => line.split(/(?<!\\)\|/)

export function cellsOf(line: string): string[] | undefined {
  if (!isTableLine(line)) return undefined
  // "|a|b|" splits into "", "a", "b", "", and the slice drops the outer two. What follows the last
  // pipe is never a cell.
  return splitAtPipes(line)
    .slice(1, -1)
    .map(cell => cell.trim())
}

export function isDelimiterRow(cells: string[]): boolean {
  // The length test is needed because `every` is true for an empty list, which a lone "|" gives.
  return cells.length > 0 && cells.every(cell => /^:?-+:?$/.test(cell))
}

function fitBodyRow(line: string, cells: string[], width: number): string {
  if (cells.length < width) return line
  const [first = '', second = '', ...others] = cells
  // The box is merged only in a row that is too long: "口", "4", "5" at width 2 becomes "☐ 4", "5".
  // At the right width it keeps its own column.
  const merged = cells.length > width && isCheckbox(first) ? [`☐ ${second}`, ...others] : cells
  return indentOf(line) + tableRow(merged.slice(0, width))
}

/** It keeps a table inside its list item. */
function indentOf(line: string): string {
  return line.slice(0, line.indexOf('|'))
}
