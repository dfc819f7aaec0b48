/*
 * Starts two pieces of work on one `Attempts` before the first has failed. `attempt` drops the
 * second and shows the failure, while `choose` lets the second replace the first, whose failure
 * then stays unseen.
 */
import { expect, test } from 'vitest'
import { failureText } from '../../lib/pure/text/message-of.ts'
import { type Deferred, deferred } from '../../lib/pure/waiting/deferred.ts'
import { Attempts } from './use-attempt.ts'

test.each([
  ['attempt', 1, '坏了'],
  ['choose', 2, ''],
] as const)('a second %s before the first has failed: %i begin, and "%s" is shown', async (way, begun, shown) => {
  const attempts = new Attempts('', failureText)
  const works: Deferred<void>[] = []
  const runs = [1, 2].map(() =>
    attempts[way](() => {
      works.push(deferred<void>())
      return works.at(-1)?.promise ?? Promise.resolve()
    }),
  )
  works[0]?.reject(new Error('坏了'))
  await runs[0]
  expect(works.length).toEqual(begun)
  expect(attempts.state).toEqual({ pending: begun > 1, error: shown })
  // After `attempt` there is no second work, and its run has long resolved.
  works[1]?.resolve()
  await runs[1]
  expect(attempts.state.pending).toBe(false)
})
