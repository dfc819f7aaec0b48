export const sandboxJobStates = [
  'preparing',
  'queued',
  'running',
  'succeeded',
  'failed',
  'cancelled',
  'timeout',
] as const
export type SandboxJobState = (typeof sandboxJobStates)[number]

export function isTerminalJobState(status: string | undefined): boolean {
  return status === 'succeeded' || status === 'failed' || status === 'cancelled' || status === 'timeout'
}

export const sandboxAssetScopes = ['library', 'knowledge', 'database'] as const
export type SandboxAssetScope = (typeof sandboxAssetScopes)[number]
export const sandboxAssetPageSize = 100

/** Of one value of a form, in characters. */
export const longestSandboxValue = 64_000

/** Of all failures of a submission, only this one leaves open whether there is a job. */
export const unconfirmedSubmissionText = '提交结果尚未确认。已保留核对记录，请刷新任务列表；不会自动重复提交。'

export interface SandboxProject {
  id: string
  name: string
}

/** The conditions are as the service sent them. An application with one that can't be read is unsupported. */
export interface SandboxFormField {
  visible_when?: unknown
  required_when?: unknown
  conditional_ranges?: { when?: unknown; minimum?: number; maximum?: number }[]
  forbidden_tokens?: string[]
  key: string
  label: string
  type: string
  required: boolean
  default_value?: unknown
  options?: { label: string; value: string }[]
  file_input_key?: unknown
  minimum?: number
  maximum?: number
  help_text?: string
}

export const defaultTextOf = (field: SandboxFormField) => String(field.default_value ?? '')

export const takesSharedFile = ({ type }: SandboxFormField) => type === 'db_file' || type === 'query_source'

export interface SandboxApp {
  id: string
  name: string
  description: string
  version: string
  active: boolean
  fields: SandboxFormField[]
  supported: boolean
  pricing: string
}

export interface SandboxJob {
  id: string
  projectId: string
  appId: string
  name: string
  status: SandboxJobState
  failureCode?: string
  submittedAt: string
  /** This desktop submitted it, and may stop it. */
  owned: boolean
  cancelPending: boolean
}

export interface SandboxArtifact {
  id: string
  name: string
  size: number
  status: string
  ready: boolean
}

export interface SandboxJobDetail {
  artifacts: SandboxArtifact[]
  inputs: { name: string; size: number }[]
  stage: string
}

export interface SandboxAsset {
  id: number
  placementId?: unknown
  name: string
  projectBindings?: string[]
  scope: SandboxAssetScope
}

export interface SandboxAssetPage {
  items: SandboxAsset[]
  page: number
  total: number
}

export interface SandboxSubmission {
  projectId: string
  appId: string
  /** Of the form that the user saw. */
  version: string
  values: Record<string, string>
  assets: Record<string, SandboxAsset>
}

export interface SandboxJobAddress {
  projectId: string
  jobId: string
}

export interface SandboxDownload {
  /** Relative to the project's folder. */
  path: string
  size: number
  sha256: string
}

export type SandboxQuery =
  | { kind: 'catalog' }
  | { kind: 'jobs'; projectId: string }
  | { kind: 'assets'; scope: SandboxAssetScope; page: number }
  | ({ kind: 'detail' } & SandboxJobAddress)
  | { kind: 'agentConfig'; localProjectId: string; enabled?: boolean; projectId?: string }

export interface SandboxAnswers {
  catalog: { projects: SandboxProject[]; apps: SandboxApp[] }
  /** `uncertain` counts the project's submissions that no job has confirmed yet. */
  jobs: { jobs: SandboxJob[]; uncertain: number }
  assets: SandboxAssetPage
  detail: SandboxJobDetail
  agentConfig: {
    enabled: boolean
    projectId: string
    jobs: { id: string; status: string; threadId: string; files?: SandboxDownload[]; connectionError: boolean }[]
  }
}
