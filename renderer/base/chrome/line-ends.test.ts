/*
 * Checks that a line typed in the text area takes on the file's line ends.
 */
import { expect, test } from 'vitest'
import { asShown, withLineEndsOf } from './line-ends.ts'

test.each(['\n', '\r\n', '\r'])('a line added to a file with %j ends like the others', end => {
  const original = `a${end}b${end}`
  expect(withLineEndsOf(original, `${asShown(original)}c\n`)).toBe(`${original}c${end}`)
})
