/*
 * Names the keys under which plans are kept on this computer, and describes what is read from
 * there and from the service. The types are inferred from the schemas, so a change to a schema
 * changes its type as well.
 */
import * as v from 'valibot'
import {
  cloudPlanOccurrenceSchema,
  cloudPlanProposalSchema,
  cloudPlanRunSchema,
  cloudPlanSchema,
  planPageSchema,
  planTargetSchema,
} from '../../../common/plans/index.ts'

/**
 * Stored data is found by these texts alone. Changing one leaves what was kept under it unread, a
 * pending operation included.
 */
export const planDraftKeys = {
  cache: 'plans-cloud-cache-v1',
  pending: 'plans-cloud-pending-v1',
  editor: 'plans-cloud-editor-v1',
  runs: (planId: string) => `plans-cloud-history-${planId}`,
  extra: (planId: string) => `plans-cloud-history-extra-${planId}`,
}

export const snapshotSchema = v.object({
  items: v.array(cloudPlanSchema),
  proposals: v.array(cloudPlanProposalSchema),
  targets: v.array(planTargetSchema),
  /** The service's count of changes to this account's plans. */
  revision: v.number(),
  /** When it was fetched, in milliseconds. 0 for never. */
  at: v.optional(v.number(), 0),
})

/**
 * The loose body lets the type carry the operation's other fields beside its id. They are needed
 * when `recover` has to send it again.
 */
export const pendingOperationSchema = v.object({
  path: v.string(),
  method: v.picklist(['POST', 'PATCH']),
  body: v.looseObject({ operation_id: v.string() }),
})

const maybeText = v.nullish(v.string())

/** Of a plan that was kept on a computer, as its owner's version wrote it. */
const legacyResultSchema = v.object({
  id: v.string(),
  status: maybeText,
  summary: maybeText,
  detail: maybeText,
  finishedAt: maybeText,
  reportedAt: maybeText,
})

export const historyExtraSchema = v.object({
  legacy: v.array(legacyResultSchema),
  /** The cursor of older legacy results. */
  next: v.nullable(v.string()),
  occurrences: v.array(cloudPlanOccurrenceSchema),
})

/**
 * One page of each list. `plans` also requires the revision, and `changes` lets any item through,
 * so there only the page around the items is checked.
 */
export const pageSchemas = {
  plans: v.object({ ...planPageSchema(cloudPlanSchema).entries, revision: v.number() }),
  targets: planPageSchema(planTargetSchema),
  proposals: planPageSchema(cloudPlanProposalSchema),
  changes: planPageSchema(v.unknown()),
  runs: planPageSchema(cloudPlanRunSchema),
  occurrences: planPageSchema(cloudPlanOccurrenceSchema),
  legacyResults: planPageSchema(legacyResultSchema),
}

export type CloudPlansSnapshot = v.InferOutput<typeof snapshotSchema>
export type PendingPlanOperation = v.InferOutput<typeof pendingOperationSchema>
export type PlanHistoryExtra = v.InferOutput<typeof historyExtraSchema>
export type LegacyResult = v.InferOutput<typeof legacyResultSchema>
