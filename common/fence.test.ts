/*
 * Checks that a `Fence` lets results through while its marks hold.
 */
import { expect, test } from 'vitest'
import { Fence } from './fence.ts'

test.each([
  ['a result', () => Promise.resolve('of the old account')],
  ['a failure', () => Promise.reject(new Error('of the old account'))],
])('%s that arrives after any mark moved becomes the fence’s own error', async (_, work) => {
  const account = { revision: 1, token: 'first' }
  const fence = new Fence(() => [account.revision, account.token])
  expect(await fence.after(Promise.resolve('in time'))).toBe('in time')

  // Not awaited yet, so the token changes before the check runs. The revision stays 1: one moved
  // mark is enough.
  const late = fence.after(work())
  account.token = 'second'

  await expect(late).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
})
