/*
 * Pins how a stored explorer layout is read back, and how the explorer shares a container with a
 * document.
 */
import { expect, test } from 'vitest'
import { fitExplorer } from '../base/index.ts'
import { normalizeExplorerLayout } from './explorer-layout.ts'

// 500 and 10 are pulled to the limits 360 and 180, a fraction is rounded, and NaN gives the
// initial 240.
test.each([
  [500, 360],
  [10, 180],
  [200.4, 200],
  [Number.NaN, 240],
])('a stored width of %s is read as %s', (width, expected) => {
  expect(normalizeExplorerLayout({ width })).toEqual({ width: expected, singleCollapsed: false, splitCollapsed: true })
})

// Beside a document, 485 px is the least that leaves the tree its 180. Without one it takes all
// 300 px, whatever the preference.
test.each([
  [484, true, false, { width: 44, collapsed: true, tooNarrow: true }],
  [485, true, false, { width: 180, collapsed: false, tooNarrow: false }],
  [1000, true, false, { width: 240, collapsed: false }],
  [1000, true, true, { width: 44, collapsed: true, tooNarrow: false }],
  [300, false, true, { width: 300, collapsed: false }],
])('in %s px, document: %s, prefers collapsed: %s', (containerWidth, documentShown, prefersCollapsed, fit) => {
  expect(fitExplorer({ containerWidth, documentShown, prefersCollapsed, preferredWidth: 240 })).toMatchObject(fit)
})
