/*
 * Expects twenty submissions, each through some mishap, to leave no problem behind.
 */
import { expect, test } from 'vitest'
import { trySubmissions } from './submission-trial.ts'

test('no lost answer, kill or account switch makes a second job or charge', async () => {
  expect(await trySubmissions(20)).toEqual([])
})
