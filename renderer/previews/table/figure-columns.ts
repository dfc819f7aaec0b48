const figure = /^[+−-]?\d[\d,]*(\.\d+)?(e[+−-]?\d+)?%?$/i
/** What stands where a value is missing. */
const gap = /^(|na|n\/a|nan|null|-|—)$/i

const rowsThatTell = 100

/** Whether each column holds nothing but figures below its name. */
export function findFigureColumns([header = [], ...rows]: string[][]): boolean[] {
  const first = rows.slice(0, rowsThatTell)
  return header.map((_, column) => {
    const values = first.map(row => row[column]?.trim() ?? '').filter(value => !gap.test(value))
    return values.length > 0 && values.every(value => figure.test(value))
  })
}
