import * as v from 'valibot'
import { integerIn } from '../http/schemas.ts'
import { refusal } from './refusals.ts'

export const stepRequest = v.strictObject({ expected_index: integerIn(0, 101) })
export const noFields = v.strictObject({})

/** One key serves all steps of a share, so it is the index that tells a repeat from the next step. */
export function isStepDue(expectedIndex: number, doneCount: number): boolean {
  if (expectedIndex > doneCount) throw refusal('SHARE_STEP_AHEAD')
  return expectedIndex === doneCount
}
