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
  expect([first.value, second.value, other.value, shared.find('a')]).toEqual(['a1', 'a1', 'b2', 'a1'])
  first.release()
  expect(log).toEqual(['make a', 'make b'])
  second.release()
  expect([log.at(-1), shared.find('a'), shared.hold('a').value]).toEqual(['end a1', undefined, 'a4'])
})
