/*
 * Checks which parts of an error reach its fingerprint, and that a value that is no error has
 * none.
 */
import { expect, test } from 'vitest'
import { errorFingerprint } from './error-fingerprint.ts'

test('the place decides the fingerprint, not the message', () => {
  // Both errors are made at the same spot in one callback, so their frames agree. The error made
  // further down has another line and column.
  const [first, second] = ['one', 'two\nlines'].map(message => errorFingerprint(new Error(message)))

  expect(first).toMatch(/^[0-9a-f]{64}$/)
  expect(second).toBe(first)
  expect(errorFingerprint(new Error('one'))).not.toBe(first)
  expect(errorFingerprint('no error')).toBeUndefined()
})
