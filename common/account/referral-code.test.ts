/*
 * Checks how a typed invitation code is parsed and when a hint points to the other field.
 */
import { expect, test } from 'vitest'
import { codeFormatHint, parseReferralCode } from './referral-code.ts'

// The code followed by 25 spaces is 33 characters long, and the limit of 32 applies before
// trimming.
test.each([
  [undefined, { valid: true }],
  [null, { valid: true }],
  ['   ', { valid: true }],
  [' abcd2345 ', { valid: true, code: 'ABCD2345' }],
  ['ABCD234', { valid: false }],
  ['ABCDO345', { valid: false }],
  ['ABCD1345', { valid: false }],
  [`ABCD2345${' '.repeat(25)}`, { valid: false }],
  [23456789, { valid: false }],
])('the invitation field %j', (typed, parsed) => {
  expect(parseReferralCode(typed)).toEqual(parsed)
})

test('a code in the wrong field is recognised, and one in the right field is left alone', () => {
  // Leaves 24 characters once its dashes and space are removed.
  const activityCode = 'abcd-2345 efgh-6789-jklm-npqr'
  expect(codeFormatHint(activityCode, 'invitation')).toContain('奖励活动码格式')
  expect(codeFormatHint('abcd2345', 'activity', false)).toContain('friend invitation code')
  expect(codeFormatHint(activityCode, 'activity')).toBeUndefined()
  expect(codeFormatHint('abcd2345', 'invitation')).toBeUndefined()
  // A blank field is valid but holds no code, so it gets no hint.
  expect(codeFormatHint('', 'activity')).toBeUndefined()
})
