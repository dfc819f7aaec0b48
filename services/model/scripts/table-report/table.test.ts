/*
 * Checks how text becomes columns, which columns count as numeric, how numbers are printed and
 * which chart a table leads to. The chart cases take the same path as the report, from parsing to
 * `figureOf`.
 */
import { expect, test } from 'vitest'
import { figureOf } from './figure.ts'
import { asNumbers, parseTable, shown } from './table.ts'

const columnsOf = (text: string, isCut = false) =>
  parseTable(text, { isCut }).columns.map(({ name, cells }) => [name, ...cells])

// In the expected text `|` parts a column's name and cells, and `;` parts the columns.
test.each([
  ['quotes, a mark and CRLF', '\uFEFFa,b\r\n"x, ""y""\nz",1\r\n', 'a|x, "y"\nz;b|1'],
  ['tabs, a nameless column and a short row', '\tb\ng1\t1,5\ng2\n\n', '第 1 列|g1|g2;b|1,5|'],
  ['no line end at the end', 'a,b\n1,', 'a|1;b|'],
])('a table with %s', (_name, text, columns) => {
  expect(
    columnsOf(text)
      .map(cells => cells.join('|'))
      .join(';'),
  ).toBe(columns)
})

// The cut may have shortened the final 10 from a longer number.
test('the last row of a cut table is not believed', () => {
  expect(columnsOf('a\n1000\n10', true)).toEqual([['a', '1000']])
})

// One cell of other text makes the whole column non-numeric. Empty cells and NA are gaps, but a
// column of gaps alone does not count.
test.each([
  [
    ['1', '', 'NA', '-2.5e-3'],
    [1, undefined, undefined, -0.0025],
  ],
  [['1', '0x10'], undefined],
  [['1e999'], undefined],
  [['', 'NA'], undefined],
])('the cells %j are the numbers %j', (cells, values) => {
  expect(asNumbers({ name: 'a', cells })?.values).toEqual(values)
})

test('numbers keep four digits, and their whole part', () => {
  expect([0.000123456, 1.23456, 1234567.8, 0.1 + 0.2].map(shown)).toEqual(['0.0001235', '1.235', '1234568', '0.3'])
})

// In the second table the rising id serves as an axis, so w is averaged; group y has no value
// there and must not bring NaN into the drawing.
test.each([
  ['t,a,b\n0,1,\n1,2,5\n', '各列随“t”的变化'],
  ['id,group,w\n1,x,-1\n2,x,-3\n3,y,\n', '“w”的均值，按“group”分组'],
  ['sample,group,w\na,x,1\nb,x,3\nc,y,2\n', '“w”的均值，按“group”分组'],
  ['a\n0\n0\n', '“a”随“行号”的变化'],
])('the table %j is drawn as %s', (text, title) => {
  const table = parseTable(text, { isCut: false })
  const [first, ...others] = table.columns.flatMap(column => asNumbers(column) ?? [])
  const figure = first && figureOf(table, [first, ...others])
  expect(figure?.title).toBe(title)
  expect(figure?.svg).not.toMatch(/NaN|Infinity|undefined/)
})
