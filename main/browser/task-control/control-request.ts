/*
 * Turns an unknown payload into a typed control request by checking it against one flat schema
 * that all kinds share. A payload that is no object or has an unlisted kind is refused; a missing
 * field is not, so whoever handles a kind must check the fields it needs. Keys the schema does not
 * name are dropped.
 */
import * as v from 'valibot'
import { lenient } from '../../../lib/pure/lenient.ts'

/** A field of the wrong type counts as absent, and so fails the check of the kind that needs it. */
const text = lenient(v.string())

/**
 * A malformed requestId is kept as sent instead of turning absent, so its users check its type and
 * length themselves.
 */
const controlRequest = v.object({
  kind: v.picklist([
    'state',
    'openTask',
    'viewing',
    'open',
    'pause',
    'resume',
    'notice',
    'cancelResume',
    'cancel',
    'endQuestion',
    'recoveryShown',
    'selectTab',
  ]),
  requestId: v.optional(v.unknown()),
  identity: text,
  taskId: lenient(v.nullable(v.string())),
  view: lenient(v.picklist(['chat', 'web'])),
  tabId: text,
  executionTaskId: text,
  ownerEpoch: text,
  epoch: lenient(v.number()),
  operationId: text,
  dismissed: lenient(v.boolean()),
  selectedTabId: text,
  questionKey: text,
  questionRevision: lenient(v.number()),
  questionTaskId: text,
})

export type ControlRequest = v.InferOutput<typeof controlRequest>

export function readControlRequest(payload: unknown): ControlRequest {
  const result = v.safeParse(controlRequest, payload)
  if (!result.success) throw new Error('INVALID_INPUT')
  return result.output
}
