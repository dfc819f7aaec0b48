import * as v from 'valibot'

export const businessDomains = ['drive', 'collaboration'] as const
export type BusinessDomain = (typeof businessDomains)[number]

const businessChange = v.object({
  event_id: v.string(),
  entity_type: v.string(),
  entity_id: v.string(),
  revision: v.pipe(v.number(), v.safeInteger()),
  change_kind: v.string(),
  message_id: v.nullish(v.string()),
})

const businessChangePage = v.object({
  schema_version: v.literal('vrd.business-changes/v1'),
  next_cursor: v.pipe(v.string(), v.minLength(1), v.maxLength(4096)),
  has_more: v.boolean(),
  reset_required: v.boolean(),
  items: v.pipe(v.array(businessChange), v.maxLength(100)),
})

export type BusinessChange = v.InferOutput<typeof businessChange>
export type BusinessChangePage = v.InferOutput<typeof businessChangePage>

export interface BusinessChangesEvent {
  /** The account revision. */
  revision: number
  domain: BusinessDomain
  /** Counts the pages that matter. A reader that sees it jump has missed one. */
  generation: number
  online: boolean
  /** The first page after a sign-in, or a repeat for a window that came to the front: nothing in it is news. */
  baseline?: boolean
  page?: BusinessChangePage
}

export interface BusinessSyncRequest {
  revision: number
  foreground: boolean
}

export function isBusinessChangePage(value: unknown): value is BusinessChangePage {
  return v.is(businessChangePage, value)
}
