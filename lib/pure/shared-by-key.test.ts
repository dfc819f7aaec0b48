/*
 * Follows a shared value through its life: made at the first hold, kept while one user is left,
 * and ended by the last release.
 */
import { expect, test } from 'vitest'
import { SharedByKey } from './shared-by-key.ts'

test('users of one key share what is made, which ends with the last of them and is then made anew', () => {
  const log: string[] = []
  const shared = new SharedByKey(
    (key: string) => `${key}${log.push(`make ${key}`)}`,
    value => log.push(`end ${value}`),
  )
  const first = shared.hold('a')
  const second = shared.hold('a')
  const other = shared.hold('b')
  expect(first.value).toBe('a1')
  expect(second.value).toBe('a1')
  expect(other.value).toBe('b2')
  expect(shared.find('a')).toBe('a1')
  first.release()
  expect(log).toEqual(['make a', 'make b'])
  second.release()
  expect(log.at(-1)).toBe('end a1')
  expect(shared.find('a')).toBeUndefined()
  expect(shared.hold('a').value).toBe('a4')
})
