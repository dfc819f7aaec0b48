/*
 * Two callers that overlap get the same rejection from one run; the next call finds nothing
 * pending and runs the job again.
 */
import { expect, test, vi } from 'vitest'
import { SingleFlight } from './single-flight.ts'

test('overlapping callers share one run, even a failed one, and a later caller starts anew', async () => {
  const flight = new SingleFlight<string>()
  const job = vi.fn<() => Promise<string>>().mockRejectedValueOnce(new Error('offline')).mockResolvedValue('fresh')

  // Both calls are made before either is awaited, so the second finds the promise of the first.
  const outcomes = await Promise.allSettled([flight.run(job), flight.run(job)])

  expect(outcomes.map(outcome => outcome.status)).toEqual(['rejected', 'rejected'])
  expect(await flight.run(job)).toBe('fresh')
  expect(job).toHaveBeenCalledTimes(2)
})
