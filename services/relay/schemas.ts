/*
 * Describes what hosts may send, as schemas that the routes apply before a handler runs, and
 * derives the handlers' types from them. Most bodies are strict, so an unknown member is refused.
 * The task snapshot is loose and keeps members that aren't named here.
 */
import * as v from 'valibot'
import { integerIn, matching, textUpTo, uuid } from '../http/schemas.ts'

const anyRecord = v.record(v.string(), v.unknown())

/**
 * A plain object of entries and not a schema, so that registering can ask for the token alone
 * while `hostHeaders` spreads it in beside the instance. Uppercase digits are refused.
 */
export const tokenHeader = { 'x-vrd-host-token': matching(/^[0-9a-f]{64}$/) }
export const hostHeaders = v.object({ ...tokenHeader, 'x-vrd-host-instance': uuid })

export const registration = v.strictObject({
  node_id: uuid,
  device_id: matching(/^[0-9a-f-]{36}$/),
  // Forty characters, of which each may take two units.
  name: textUpTo(80),
  workspace: v.string(),
  enabled: v.boolean(),
  scope: v.optional(v.picklist(['account-projects', 'legacy-workspace'])),
  capabilities: v.optional(v.record(v.string(), v.boolean())),
})
export type Registration = v.InferOutput<typeof registration>

export const receipt = v.strictObject({ status: v.picklist(['applied', 'rejected', 'uncertain']), result: anyRecord })
export type Receipt = v.InferOutput<typeof receipt>

/**
 * Pages count from 0 and generations from 1. A list of 250 items takes pages 0, 1 and 2, with
 * `complete` on the last, and an empty `items` is valid.
 */
const pageFields = {
  generation: integerIn(1),
  page: integerIn(0),
  complete: v.boolean(),
  items: v.pipe(v.array(anyRecord), v.maxLength(100)),
}

export const catalogPage = v.strictObject({
  ...pageFields,
  kind: v.picklist(['projects', 'sessions', 'plans', 'plan_runs', 'plan_events']),
})
export type CatalogPage = v.InferOutput<typeof catalogPage>

export const folderCatalogPage = v.strictObject({ ...pageFields, epoch: uuid })

export const content = v.strictObject({ read_id: textUpTo(100), snapshot: anyRecord })

/**
 * `status` selects the member: `accepted` must name its session, and `uncertain` may carry a
 * message. As both are strict, neither takes the other's member.
 */
export const commandReceipt = v.variant('status', [
  v.strictObject({ status: v.literal('accepted'), session_id: v.string() }),
  v.strictObject({ status: v.literal('uncertain'), message: v.optional(textUpTo(500)) }),
])
export type CommandReceipt = v.InferOutput<typeof commandReceipt>

export const taskSnapshot = v.looseObject({ session_id: v.string(), status: v.string(), sequence: integerIn(1) })
export type TaskSnapshot = v.InferOutput<typeof taskSnapshot>
