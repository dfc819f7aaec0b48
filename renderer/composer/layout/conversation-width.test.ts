/*
 * Checks the width and limits of the conversation for each split mode.
 */
import { expect, test } from 'vitest'
import { conversationWidthOf } from './conversation-width.ts'

// 1005 px less the splitter's 5 leave 1000, so shares can be read off: 32% is 320. At 720 px the
// files maximum of 230 yields to the minimum of 280.
test.each([
  ['default', 1005, undefined, { width: 320, min: 280, max: 550 }],
  ['default', 1005, 80, { width: 280, min: 280, max: 550 }],
  ['web', 1005, 2400, { width: 720, min: 280, max: 720 }],
  ['files', 1005, undefined, { width: 400, min: 280, max: 515 }],
  ['files', 720, 600, { width: 280, min: 280, max: 280 }],
  ['directory', 1005, undefined, { width: 720, min: 520, max: 820 }],
  ['directory', 1005, 300, { width: 700, min: 520, max: 820 }],
] as const)('the %s mode in %i px, with %s stored', (mode, bodyWidth, stored, expected) => {
  expect(conversationWidthOf(mode, bodyWidth, stored)).toEqual(expected)
})
