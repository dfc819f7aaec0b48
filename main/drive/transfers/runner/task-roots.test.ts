/*
 * Gives `outermostPaths` unsorted choices for two platforms and compares what stays, and its
 * order.
 */
import { expect, test } from 'vitest'
import { outermostPaths } from './task-roots.ts'

// `/d/a-b` must stay beside `/d/a`, though a bare prefix test would drop it.
test.each<[NodeJS.Platform, string[], string[]]>([
  ['linux', ['/d/a/x', '/d/a-b', '/d/a', '/d/a'], ['/d/a', '/d/a-b']],
  ['linux', ['/d/A', '/d/a', '/d/a\\b'], ['/d/A', '/d/a', '/d/a\\b']],
  ['linux', ['/d', '/'], ['/']],
  ['win32', ['C:\\Data\\a.txt', 'c:\\data\\A.TXT'], ['C:\\Data\\a.txt']],
  ['win32', ['c:\\data\\raw\\x', 'C:\\Data-2', 'C:\\Data'], ['C:\\Data', 'C:\\Data-2']],
])('on %s, of %j stay %j', (platform, chosen, kept) => {
  expect(outermostPaths(chosen, platform)).toEqual(kept)
})
