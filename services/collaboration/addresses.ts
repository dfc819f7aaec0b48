/*
 * Holds the paths of the collaboration routes and the schemas that check the ids in them.
 */
import * as v from 'valibot'
import { matching } from '../http/schemas.ts'

export const base = '/api/v1/collaboration'
export const directPath = `${base}/direct-conversations/:id`
export const groupPath = `${base}/research-groups/:id`
export const featuresPath = `${base}/conversation-features/:kind/:id`

/**
 * The prefix goes into the expression unescaped, which lets it hold an optional part, as for
 * message ids.
 */
export const idOf = (prefix: string) => matching(new RegExp(`^${prefix}_[a-f0-9]{32}$`))
export const anyMessageId = idOf('(direct_)?message')

export const directParams = v.object({ id: idOf('direct_thread') })
export const groupParams = v.object({ id: idOf('group') })

/**
 * The kind selects the id's prefix, so "direct" with a "group_" id is refused.
 */
export const conversationParams = v.variant('kind', [
  v.object({ kind: v.literal('direct'), ...directParams.entries }),
  v.object({ kind: v.literal('group'), ...groupParams.entries }),
])
export const messageParams = v.intersect([conversationParams, v.object({ messageId: anyMessageId })])
