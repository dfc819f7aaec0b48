/*
 * Describes what the plan routes accept in queries, headers and bodies. Write bodies are strict,
 * so an unknown field is refused and not dropped, and all of them include an operation id for the
 * receipt. Those that change an existing plan or result also carry the revision that the client
 * last saw.
 */
import * as v from 'valibot'
import { digitsIn, integerIn, matching, textUpTo } from '../http/schemas.ts'
import { importedConfig, planConfig } from './config/plan-config.ts'

export const operationId = matching(/^[\w-]{12,100}$/)
const hex64 = matching(/^[0-9a-f]{64}$/)
const operation = { operation_id: operationId }
const change = { ...operation, expected_revision: integerIn(0) }
const before = v.optional(digitsIn(0))

export const olderThan = v.strictObject({ before })
export const changesSince = v.strictObject({ cursor: digitsIn(0) })
/**
 * The default limit is the text '20' because it passes through the same digit check as a value
 * from the address.
 */
export const planQuery = v.strictObject({
  before,
  limit: v.optional(digitsIn(1, 100), '20'),
  query: v.optional(v.pipe(v.string(), v.maxLength(200))),
  status: v.optional(planConfig.entries.status),
})

export const bareOperation = v.strictObject(operation)
/**
 * A plan that does not exist yet has no revision, so only 0 is accepted.
 */
export const newPlan = v.strictObject({ ...operation, expected_revision: v.literal(0), config: planConfig })
export const editedPlan = v.strictObject({ ...change, config: planConfig })
export const newRun = v.strictObject(change)
export const action = v.strictObject({
  ...change,
  action: v.picklist(['pause', 'activate', 'complete', 'reopen', 'archive', 'delete', 'confirm']),
})

export const correctedResult = v.strictObject({
  ...change,
  status: v.picklist(['success', 'partial', 'failed']),
  summary: textUpTo(10_000),
  detail: v.pipe(v.string(), v.maxLength(30_000)),
  artifacts: v.pipe(v.array(v.unknown()), v.maxLength(50)),
})

export const proposal = v.strictObject({ ...operation, config: planConfig })
export const decision = v.strictObject({ ...operation, decision: v.picklist(['confirm', 'cancel']) })

/**
 * Headers use a plain object schema, since a request brings other headers that a strict one would
 * refuse.
 */
export const proofHeader = v.object({ 'x-vrd-migration-proof': hex64 })
export const credentialHeader = v.union([proofHeader, v.object({ 'x-vrd-host-token': hex64 })])

/**
 * The source may hold any fields, while the config has its own schema for imports, separate from
 * that of new plans.
 */
export const planImport = v.strictObject({
  ...operation,
  installation_id: textUpTo(100),
  node_id: v.nullable(textUpTo(100)),
  legacy_plan_id: textUpTo(1000),
  source: v.record(v.string(), v.unknown()),
  config: importedConfig,
})
export type PlanImport = v.InferOutput<typeof planImport>

/**
 * Ties one stage to the exact evidence it needs; the const type parameter keeps the stage as a
 * literal type.
 */
const stageWith = <const Stage extends string>(stage: Stage, evidence: v.ObjectEntries) =>
  v.strictObject({ ...operation, source_hash: hex64, stage: v.literal(stage), evidence: v.strictObject(evidence) })
/**
 * Evidence can only confirm: a false or a count above zero fails the schema, so an unfinished
 * stage cannot be acknowledged.
 */
const yes = v.literal(true)
const none = v.literal(0)

/**
 * The stage selects the schema, so evidence that belongs to another stage is refused.
 */
export const acknowledgement = v.variant('stage', [
  stageWith('legacy_quiesced', { scheduler_disabled: yes, backup_sha256: hex64 }),
  stageWith('inflight_reconciled', { active_executions: none, unknown_executions: none }),
  stageWith('server_owned', { automatic_v1: yes, source_verified: yes, unresolved_issues_paused: yes }),
])
export type Acknowledgement = v.InferOutput<typeof acknowledgement>
