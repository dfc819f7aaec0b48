export const maxCsvRows = 1000

/** Lenient: quotes may open and close anywhere in a field, and one that is never closed takes the rest. */
export function parseCsvRows(text: string): string[][] {
  const separator = separatorOf(text)
  const fieldEnds = `${separator}\r\n`
  const rows: string[][] = []
  let row: string[] = []
  let field = ''
  let quoted = false
  for (let at = 0; at < text.length && rows.length < maxCsvRows; at++) {
    const character = text.charAt(at)
    if (character === '"') {
      if (quoted && text[at + 1] === '"') {
        field += '"'
        at++
      } else quoted = !quoted
    } else if (quoted || !fieldEnds.includes(character)) {
      field += character
    } else {
      row.push(field)
      field = ''
      if (character === separator) continue
      if (text.startsWith('\r\n', at)) at++
      rows.push(row)
      row = []
    }
  }
  return field || row.length > 0 ? [...rows, [...row, field]] : rows
}

/** Where the comma is the decimal sign, programs write semicolons between the fields. The drive's tables may have tabs. */
function separatorOf(text: string): string {
  const names = (/^.*/.exec(text)?.[0] ?? '').replace(/"[^"]*"/g, '')
  const count = (separator: string) => names.split(separator).length - 1
  if (count('\t') > 0 && count('\t') >= count(',')) return '\t'
  return names.includes(';') && !names.includes(',') ? ';' : ','
}
