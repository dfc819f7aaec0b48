/*
 * Checks one list that holds both spellings, a switch with a similar name, and a last switch
 * without a value.
 */
import { expect, test } from 'vitest'
import { stripUpdateArguments } from './update-arguments.ts'

test('update arguments go with their values, in either spelling', () => {
  const args = ['a', '--vrd-update-id=1', '--vrd-update-nonce', '2', '--vrd-update-idle', 'b', '--vrd-update-id']

  expect(stripUpdateArguments(args)).toEqual(['a', '--vrd-update-idle', 'b'])
})
