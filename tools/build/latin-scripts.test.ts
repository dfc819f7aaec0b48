/*
 * Runs each script before and after escaping and compares the results, so it is the meaning that
 * counts, not the exact escapes.
 */
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { withEscapes } from './latin-scripts.mjs'

test.each([
  ['a text', "'中é😀'"],
  ['a needless backslash', String.raw`'\中'`],
  ['a backslash of its own', String.raw`'\\中'`],
  ['an escape', String.raw`'\n\u4e2d'`],
  ['a template', '`中\n`'],
  ['a pattern', '"水稻".replace(/[一-龥]/gu, "x") + /^[😀]$/u.test("😀")'],
])('%s means the same in a script of single bytes', (_, script) => {
  const escaped = withEscapes(script)
  // Without this, a script returned unchanged would pass.
  expect(escaped).toMatch(/^[\0-\xff]*$/)
  expect(runInNewContext(escaped)).toBe(runInNewContext(script))
})

test('a raw template keeps its text, also behind a template within it', () => {
  // The last `中` stands outside the raw template, so both cases meet in one script.
  const script = `String.raw\`中\\n\${'\`'}中\${'\`'}中\` + '中'`
  expect(runInNewContext(withEscapes(script))).toBe(runInNewContext(script))
})
