/*
 * Checks position and height limit together, for a trigger of 40 by 20 pixels at the given corner.
 * Several rows sit one pixel to either side of a limit, so a changed constant or comparison shows
 * up here.
 */
import { expect, test } from 'vitest'
import { panelMaxHeight, panelPosition } from './floating-placement.ts'

const window = { width: 1000, height: 600 }
const panel = { width: 200, height: 100 }
const triggerAt = (left: number, top: number) => ({ left, top, right: left + 40, bottom: top + 20 })

// In the first row 746 + 40 + 6 + 200 + 8 is exactly 1000. One pixel further the panel goes left,
// to 747 - 6 - 200 = 541.
test.each([
  ['auto', 'at the right while it just fits', [746, 300], { left: 792, top: 300 }, 584],
  ['auto', 'at the left near the edge', [747, 300], { left: 541, top: 300 }, 584],
  ['auto', 'inside the window near its foot', [100, 570], { left: 146, top: 492 }, 584],
  ['below-start', 'under the trigger', [100, 300], { left: 100, top: 326 }, 584],
  ['above', 'centred', [400, 300], { left: 320, top: 194 }, 286],
  ['above', 'inside the window near its left edge', [10, 500], { left: 8, top: 394 }, 360],
  ['above-start', 'below when there is no room above', [400, 79], { left: 400, top: 105 }, 360],
  ['above-start', 'above when there is a little', [400, 80], { left: 400, top: 8 }, 66],
] as const)('%s goes %s', (placement, _where, [left, top], position, maxHeight) => {
  expect(panelPosition(placement, triggerAt(left, top), panel, window)).toEqual(position)
  expect(panelMaxHeight(placement, triggerAt(left, top), window)).toBe(maxHeight)
})

// The top has bounds of 8 and 600 - 900 - 8 = -308. This holds only while `clamp` lets the lower
// bound win.
test('a panel larger than the window keeps its top left corner in view', () => {
  expect(panelPosition('auto', triggerAt(400, 300), { width: 1200, height: 900 }, window)).toEqual({ left: 8, top: 8 })
})
