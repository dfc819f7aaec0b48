/*
 * Compares with a literal id, so that any change to the hashing or the grouping fails.
 */
import { expect, test } from 'vitest'
import { uuidOf } from './sha256.ts'

test('the id that follows from a text is the one that earlier versions made', () => {
  expect(uuidOf('command')).toBe('5d347fd9-48b6-6308-f502-c3f65c8f7e12')
})
