/*
 * Tests how spaceOf adds up groups from several pages.
 */
import { expect, test } from 'vitest'
import { spaceOf } from './preflight.ts'

test('each drive must hold its own share, with the least room that any page has seen', () => {
  const group = (scope: string, required_bytes: number, available_bytes: number) => ({
    scope,
    required_bytes,
    available_bytes,
  })
  // 'hers' needs 4 + 4 + 0 = 8 and has 6, so 2 are missing despite the 99 spare in 'mine'.
  expect(spaceOf([group('mine', 1, 100), group('hers', 4, 7), group('hers', 4, 6), group('hers', 0, 9)])).toEqual({
    requiredBytes: 9,
    availableBytes: 106,
    shortfallBytes: 2,
  })
})
