/*
 * Checks the framing of a wide and a tall picture, including zooms and offsets beyond their
 * limits.
 */
import { expect, test } from 'vitest'
import { cropGeometry } from './crop-geometry.ts'

const wide = { width: 800, height: 400 }
const tall = { width: 100, height: 300 }

// In the second row the edge is 400 / 2 = 200 and the scale 1, so x = 50 moves originX from 300 to
// 250.
test.each([
  [wide, { zoom: 1, x: 0, y: 0 }, { originX: 200, originY: 0, edge: 400, width: 400, height: 200 }],
  [wide, { zoom: 2, x: 50, y: -20 }, { originX: 250, originY: 120, edge: 200, width: 800, height: 400 }],
  [wide, { zoom: 0.2, x: 999, y: 999 }, { zoom: 1, x: 100, originX: 0, originY: 0, edge: 400 }],
  [tall, { zoom: 9, x: -9999, y: -9999 }, { zoom: 4, originX: 75, originY: 275, edge: 25 }],
])('%j framed as %j puts the right square under a view of 200', (picture, crop, expected) => {
  expect(cropGeometry(picture, 200, crop)).toMatchObject(expected)
})
