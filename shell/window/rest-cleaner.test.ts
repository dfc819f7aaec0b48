/*
 * Feeds `RestCleaner` idle times in steps of 5 seconds and notes when it cleans.
 */
import { expect, test } from 'vitest'
import { RestCleaner } from './rest-cleaner.ts'

test('a window is cleared up once in each rest, and now and then while the rest lasts', () => {
  const cleanedAt: number[] = []
  let untouchedMs = 0
  const cleaner = new RestCleaner(() => cleanedAt.push(untouchedMs))
  const restFor = (restMs: number) => {
    for (untouchedMs = 2000; untouchedMs < restMs; untouchedMs += 5000) cleaner.observe({ untouchedMs })
    return cleanedAt.splice(0)
  }
  expect(restFor(25_000)).toEqual([])
  expect(restFor(120_000)).toEqual([32_000])
  expect(restFor(60_000)).toEqual([32_000])
  // The first look past 30,000 is at 32,000, and each cleaning puts the next one 600,000 later.
  expect(restFor(1_300_000)).toEqual([32_000, 632_000, 1_232_000])
})
