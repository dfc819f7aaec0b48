/*
 * Generates the ids `lab-v1-01` to `lab-v1-36` and builds the schema, the library and the random
 * choice on them.
 */
import { randomInt } from 'node:crypto'
import * as v from 'valibot'
import { sha256 } from '../store/tokens.ts'

const companionCount = 36

const idOf = (index: number) => `lab-v1-${String(index + 1).padStart(2, '0')}`
const companionIds = Array.from({ length: companionCount }, (_, index) => idOf(index))

export const companionId = v.picklist(companionIds)

export const avatarLibrary = {
  schema_version: 'account.avatar-library/v1',
  version: 'lab-companions-v1',
  digest: sha256(companionIds.join('\n')),
  items: companionIds.map(id => ({ id, selectable: true })),
}

export function randomCompanionId(): string {
  // `randomInt` excludes its upper bound, so the index runs from 0 to 35.
  return idOf(randomInt(companionCount))
}
