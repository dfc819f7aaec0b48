/*
 * Holds the first job open to show that the second waits, then fails it to show that the queue
 * goes on.
 */
import { expect, test } from 'vitest'
import { deferred } from './deferred.ts'
import { SerialQueue } from './serial-queue.ts'

test('a job waits for the one before it, and runs although that one failed', async () => {
  const queue = new SerialQueue()
  const slow = deferred()
  const started: string[] = []
  const first = queue.run(() => {
    started.push('first')
    return slow.promise
  })
  const second = queue.run(() => started.push('second'))

  // One microtask is enough for the first job to start, since the tail of a new queue has already
  // resolved.
  await Promise.resolve()
  expect(started).toEqual(['first'])
  slow.reject(new Error('disk full'))

  await expect(first).rejects.toThrow('disk full')
  await queue.idle()
  expect(started).toEqual(['first', 'second'])
  // The list's new length, which `push` returned.
  expect(await second).toBe(2)
})
