import * as v from 'valibot'
import { isOperationId } from '../../../common/projects/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'

const body = v.object({ operation_id: v.custom<string>(isOperationId) })
const cloudOperation = v.object({ path: v.string(), body })
const planOperation = v.union([
  v.object({ path: v.string(), method: v.picklist(['POST', 'PATCH']), body }),
  v.object({ cleared_operation_id: v.custom<string>(isOperationId) }),
])

export const sentIdOf = (operation: unknown) => fieldsOf(fieldsOf(operation).body).operation_id

// Of an operation that isn't one of these, nobody could ask what became of it, and it would never make room for another.
export const isCloudOperation = (stored: unknown): boolean => v.is(cloudOperation, stored)
export const isPlanOperation = (stored: unknown): boolean => v.is(planOperation, stored)
