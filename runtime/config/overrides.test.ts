/*
 * Runs lists of override lines through `applyOverrides` and compares the finished trees, so each
 * row pins one rule of order, quoting or refusal.
 */
import { expect, test } from 'vitest'
import { applyOverrides } from './overrides.ts'

test.each([
  ['a member replaces its part of a table', ['a={b=1,c=2}', 'a.b=3'], { a: { b: 3, c: 2 } }],
  ['a table replaces the members before it', ['a.b=3', 'a={c=2}'], { a: { c: 2 } }],
  ['a value may hold "=" and JSON escapes', [`p=${JSON.stringify('a=b\n"c" \\ 你')}`], { p: 'a=b\n"c" \\ 你' }],
  ['a quoted key keeps its dot', ['h."X.Y"="2"'], { h: { 'X.Y': '2' } }],
  ['a line that is no TOML changes nothing', ['a=1', 'a={', '=2'], { a: 1 }],
])('%s', (_name, lines, expected) => {
  // `toEqual` overlooks that these tables have no prototype; `toStrictEqual` would not.
  expect(applyOverrides(lines, () => {})).toEqual(expected)
})
