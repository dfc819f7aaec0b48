/*
 * Checks the text and mentions of a message, and finds the accounts behind the mentions.
 */
import * as v from 'valibot'
import type { Accounts } from '../../account/accounts.ts'
import { idOf } from '../addresses.ts'

const mostCharacters = 4000

/**
 * Spreading counts code points, not UTF-16 units: an emoji whose `length` is 2 counts once.
 */
export const isShortEnough = (text: string) => [...text].length <= mostCharacters
export const tooLong = `must have at most ${mostCharacters} characters`

export const writtenText = v.pipe(
  v.string(),
  v.check(text => text.trim() !== '', 'is blank'),
  v.check(isShortEnough, tooLong),
)

export const mentions = v.pipe(v.array(idOf('principal')), v.maxLength(100))

/**
 * Principals without an account are left out silently.
 */
export function mentionedIdsOf(accounts: Accounts, principalIds: string[]): number[] {
  return principalIds.flatMap(id => accounts.findByPrincipal(id)?.id ?? [])
}
