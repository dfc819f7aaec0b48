/*
 * Holds the request schemas and the sign-in type that the drive's route modules share.
 */
import * as v from 'valibot'
import type { Caller } from '../http/call.ts'
import { hexId, matching } from '../http/schemas.ts'

export const parentId = v.nullable(hexId)
export const ofNode = v.object({ nodeId: hexId })

/**
 * The check trims first, so a name of blanks or ' .. ' fails as well.
 */
export const nodeName = v.pipe(
  matching(/^[^\\/\0\r\n]{1,255}$/),
  v.check(name => !['', '.', '..'].includes(name.trim()), 'must be a name'),
)

/** What every route of the drive expects. */
export interface SignedIn {
  caller(token: string | undefined): Caller
  traced: boolean
}
