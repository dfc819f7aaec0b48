import * as v from 'valibot'
import type { StatusSubject } from '../../../common/workbench/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'

// Times in these records are Unix seconds. States and statuses are open lists: the service may know more of them.

const optional = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.optional(
    v.pipe(
      v.nullable(schema),
      v.transform(value => value ?? undefined),
    ),
  )
const flag = v.nullish(v.boolean(), false)
const text = v.nullish(v.string(), '')
const count = v.nullish(v.number(), 0)

/** A project on a cloud computer, or one of its sessions. */
export interface CloudSessionTarget {
  computerId: string
  projectId: string
  sessionId?: string
}

const billingTerms = v.object({ rules_version: v.string(), tariff_version: v.number(), mode: v.string() })
/** In the mode `shadow` running time is measured but not charged. */
export type CloudBillingTerms = v.InferOutput<typeof billingTerms>

const serviceSpec = v.object({
  family: text,
  cpu: count,
  memory_mib: count,
  disk_gib: count,
  gpu: optional(v.string()),
  environment: text,
  terms: text,
  billing: optional(billingTerms),
})

const offer = v.object({
  ...serviceSpec.entries,
  id: v.string(),
  revision: v.union([v.number(), v.string()]),
  name: v.string(),
  available: flag,
})
export type CloudOffer = v.InferOutput<typeof offer>

export const catalogSchema = v.object({ enabled: flag, service_active: flag, offers: v.nullish(v.array(offer), []) })
export type CloudCatalog = v.InferOutput<typeof catalogSchema>

const shutdownPlan = v.object({
  supported: flag,
  /** Each start of the computer begins a new one, and a plan holds for one. */
  epoch: count,
  revision: count,
  status: optional(v.string()),
  /** The computer hasn't confirmed the last change yet. */
  pending: flag,
  stop_at: optional(v.number()),
  confirmed_stop_at: optional(v.number()),
  server_time: count,
})

const capabilityNames = [
  ...['agents', 'files', 'queue', 'search', 'share'],
  ...['chat_controls', 'attachments', 'permissions', 'context_usage'],
  ...['task_autostart_v1', 'project_management_v1', 'project_topics_v1'],
] as const

const computer = v.object({
  id: v.string(),
  name: v.string(),
  state: v.string(),
  offer_id: text,
  service: serviceSpec,
  // An absent one isn't always `false`: some follow `chat_controls`, and `search` and `share` are on unless denied.
  capabilities: v.nullish(v.object(v.entriesFromList(capabilityNames, optional(v.boolean()))), {}),
  shutdown: optional(shutdownPlan),
})
export type CloudComputer = v.InferOutput<typeof computer>

export const computerListSchema = v.object({ items: v.array(computer) })

const project = v.object({
  id: v.string(),
  name: v.string(),
  description: text,
  archived: flag,
  revision: count,
  updated_at: count,
})
export type CloudProject = v.InferOutput<typeof project>

const session = v.object({
  id: v.string(),
  project_id: v.string(),
  title: text,
  archived: flag,
  status: optional(v.string()),
  statusInfo: optional(v.custom<NonNullable<StatusSubject['statusInfo']>>(isRecord)),
  updated_at: count,
  topicFiles: optional(v.object({ revision: v.number(), paths: v.array(v.string()) })),
})
export type CloudSession = v.InferOutput<typeof session>

export const workspaceSchema = v.object({ computer, projects: v.array(project), sessions: v.array(session) })
export type CloudWorkspace = v.InferOutput<typeof workspaceSchema> & { statusFreshness?: 'confirmed' | 'stale' }

export const readAnswerSchema = v.object({
  /** Absent while the service holds no answer of the computer's. */
  updated_at: optional(v.number()),
  /** A newer one has been asked for. */
  pending: flag,
  state: text,
  snapshot: v.nullish(v.looseObject({ unavailable: optional(v.boolean()) }), {}),
})
/** The snapshot is written by the computer's host, which is this application's own code. */
export type CloudReadAnswer<Snapshot> = Omit<v.InferOutput<typeof readAnswerSchema>, 'snapshot'> & {
  snapshot: Snapshot & { unavailable?: boolean }
}

const result = v.nullish(
  v.object({
    code: optional(v.string()),
    project_id: optional(v.string()),
    session_id: optional(v.string()),
    revision: optional(v.number()),
  }),
  {},
)

export const outcomeSchema = v.object({ status: v.string(), result })
export const receiptSchema = v.object({ operation_id: v.string(), computer_id: text, ...outcomeSchema.entries })
/** `pending` and `dispatched` are on their way; `applied`, `rejected` and `uncertain` are ends. */
export type CloudReceipt = v.InferOutput<typeof receiptSchema>

export const taskSubmissionSchema = v.object({
  ...receiptSchema.entries,
  project_id: v.string(),
  session_id: optional(v.string()),
  revision: count,
  client_message_id: text,
  cancel_requested: flag,
})
/** A message that the service holds until the computer and the session are ready for it. */
export type CloudTaskSubmission = v.InferOutput<typeof taskSubmissionSchema>

export const billingSchema = v.object({
  mode: text,
  hourly_quota_units: count,
  estimated_seconds: optional(v.number()),
  computers: v.nullish(
    v.array(
      v.object({
        computer_id: v.string(),
        name: text,
        state: text,
        billing_state: text,
        advance_remaining_seconds: optional(v.number()),
        stop_reason: optional(v.string()),
      }),
    ),
    [],
  ),
  revision: count,
  allow_advance: flag,
})
export type CloudBillingSnapshot = v.InferOutput<typeof billingSchema>

export const attachmentSchema = v.object({ id: v.string(), name: v.string(), size: v.number(), mime: text })
export type CloudAttachment = v.InferOutput<typeof attachmentSchema>
