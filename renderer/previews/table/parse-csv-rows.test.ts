/*
 * Pins down how text becomes rows: line ends, quotes, the choice of separator and the limit on
 * rows.
 */
import { expect, test } from 'vitest'
import { parseCsvRows } from './parse-csv-rows.ts'

// The first line alone picks the separator. 'a,b\t,c' has two commas against one tab, so the tab
// stays text, and 'a;b,c' keeps its semicolon because a comma is there too.
test.each<[string, string[][]]>([
  ['', []],
  [
    'a,b\r\n"x,""y""",z\r\n',
    [
      ['a', 'b'],
      ['x,"y"', 'z'],
    ],
  ],
  ['a\n\nb', [['a'], [''], ['b']]],
  ['a\rb,', [['a'], ['b', '']]],
  [
    'Probe;"Wert, roh"\r\n1;0,013\r\n',
    [
      ['Probe', 'Wert, roh'],
      ['1', '0,013'],
    ],
  ],
  [
    'Gen\tName, kurz\nTP53\tp53, Mensch',
    [
      ['Gen', 'Name, kurz'],
      ['TP53', 'p53, Mensch'],
    ],
  ],
  ['a,b\t,c', [['a', 'b\t', 'c']]],
  [
    'a;b,c\n1,2',
    [
      ['a;b', 'c'],
      ['1', '2'],
    ],
  ],
  ['a"b,c"d,"open\nto the end', [['ab,cd', 'open\nto the end']]],
])('%j', (text, rows) => {
  expect(parseCsvRows(text)).toEqual(rows)
})

test('it stops after 1,000 rows', () => {
  expect(parseCsvRows('a,b\n'.repeat(1500))).toHaveLength(1000)
})
