import * as v from 'valibot'
import {
  type SandboxApp,
  type SandboxArtifact,
  type SandboxAsset,
  type SandboxAssetScope,
  type SandboxFormField,
  type SandboxJob,
  type SandboxJobDetail,
  type SandboxProject,
  sandboxJobStates,
} from '../../../common/components/index.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { isValidCondition } from './conditions.ts'
import { artifactId, boundedText, listOf, parse, record, sandboxId } from './values.ts'

// The service's answers as the desktop's records. Whatever doesn't fit is a contract failure.

export type ListedJob = Omit<SandboxJob, 'owned' | 'cancelPending'>

const supportedTypes = [
  'text',
  'textarea',
  'number',
  'integer',
  'select',
  'boolean',
  'db_file',
  'query_source',
  'toggle_section',
]

const idOf = (value: unknown) => parse(sandboxId, value)
const textOf = (value: unknown, longest?: number) => parse(boundedText(longest), value)
const recordsOf = (value: unknown) => parse(listOf(record), value)
const startOf = (value: unknown, length: number) => (typeof value === 'string' ? cutText(value, length) : undefined)
const limitOf = (value: unknown) => ((value ?? '') === '' ? undefined : Number(value))

export function projectsOf(answer: unknown): SandboxProject[] {
  return recordsOf(fieldsOf(answer).projects).map(project => ({
    id: idOf(project.project_id),
    name: textOf(project.project_name),
  }))
}

export function appsOf(answer: unknown): SandboxApp[] {
  return recordsOf(fieldsOf(answer).apps).map(appOf)
}

export function appOf(received: unknown): SandboxApp {
  const app = parse(record, received)
  const receivedFields = recordsOf(app.submit_fields)
  const fields = receivedFields.map(fieldOf)
  return {
    id: idOf(app.app_id),
    name: textOf(app.name),
    description: textOf(app.description ?? '', 4000),
    version: textOf(app.manifest_version ?? '', 256),
    active: app.status === 'active',
    fields,
    supported: fields.every(isSupported) && !receivedFields.some(field => field.accepted_param_keys),
    pricing: startOf(fieldsOf(app.pricing_view).billing_explanation, 2000) ?? '费用按 VL 服务结算，请核对账户算力点。',
  }
}

function fieldOf(field: Record<string, unknown>): SandboxFormField {
  const { conditional_ranges: ranges, forbidden_tokens: tokens, options } = field
  return {
    visible_when: field.visible_when,
    required_when: field.required_when,
    conditional_ranges: ranges
      ? recordsOf(ranges).map(({ when, minimum, maximum }) => ({
          when,
          minimum: limitOf(minimum),
          maximum: limitOf(maximum),
        }))
      : undefined,
    forbidden_tokens: tokens ? parse(listOf(v.string()), tokens) : undefined,
    key: textOf(field.key, 128),
    label: textOf(field.label),
    type: textOf(field.type, 40),
    required: Boolean(field.required),
    default_value: field.default_value,
    options: options
      ? recordsOf(options).map(({ label, value }) => ({ label: textOf(label), value: String(value) }))
      : undefined,
    file_input_key: field.file_input_key,
    minimum: limitOf(field.minimum ?? field.min),
    maximum: limitOf(field.maximum ?? field.max),
    help_text: startOf(field.help_text, 2000),
  }
}

function isSupported({ type, visible_when, required_when, conditional_ranges = [] }: SandboxFormField): boolean {
  const conditions = [visible_when, required_when, ...conditional_ranges.map(range => range.when)]
  return supportedTypes.includes(type) && conditions.every(isValidCondition)
}

export function jobsOf(answer: unknown): ListedJob[] {
  return recordsOf(fieldsOf(answer).jobs).map(jobOf)
}

export function jobOf(received: unknown): ListedJob {
  const job = parse(record, received)
  return {
    id: idOf(job.job_id),
    projectId: idOf(job.project_id),
    appId: idOf(job.app_id),
    name: textOf(job.job_name),
    status: parse(v.picklist(sandboxJobStates), job.status),
    ...(matches(job.runtime_error, /^[\w-]{1,100}$/) && { failureCode: job.runtime_error }),
    submittedAt: typeof job.submitted_at === 'string' ? job.submitted_at : '',
  }
}

export function artifactsOf(answer: unknown): SandboxArtifact[] {
  return recordsOf(fieldsOf(answer).artifacts).map(artifact => ({
    id: parse(artifactId, artifact.artifact_id),
    name: textOf(artifact.file_name),
    size: Number(artifact.size_bytes) || 0,
    status: textOf(artifact.status ?? 'ready'),
    ready: artifact.download_ready !== false,
  }))
}

export function inputsOf(answer: unknown): Omit<SandboxJobDetail, 'artifacts'> {
  const job = parse(record, fieldsOf(answer).job)
  return {
    inputs: recordsOf(job.input_snapshots ?? []).map(input => ({
      name: startOf(input.file_name, 500) ?? '输入文件',
      size: Number(input.size_bytes) || 0,
    })),
    stage: String(job.preparation_stage ?? job.status ?? '').slice(0, 100),
  }
}

export function assetsOf(answer: unknown, scope: SandboxAssetScope): { items: SandboxAsset[]; total: number } {
  const { items, total } = fieldsOf(answer)
  const assetOf = ({ id, placement_id, file_name, project_bindings: bindings }: Record<string, unknown>) => ({
    id: parse(integerFrom(1), id),
    placementId: placement_id,
    name: textOf(file_name),
    projectBindings: Array.isArray(bindings) ? bindings.filter(binding => v.is(sandboxId, binding)) : [],
    scope,
  })
  return { items: recordsOf(items).map(assetOf), total: Number(total) || 0 }
}
