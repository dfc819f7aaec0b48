import type { ApprovalRequest } from '../conversation/index.ts'
import type { AgentEffort } from '../settings/index.ts'

export const remotePermissions = ['read_only', 'workspace', 'workspace_auto', 'full', 'full_control'] as const
export type RemotePermission = (typeof remotePermissions)[number]

export const maxRemoteTextLength = 12_000
/** Of a file that is edited from afar. */
export const maxRemoteEditBytes = 40_000

export type RemoteOperationKind =
  | 'directory.list'
  | `project.${'create' | 'update' | 'archive' | 'restore'}`
  | `session.${'create' | 'files' | 'restore' | 'send' | 'approve' | 'answer' | 'stop'}`
  | `files.${'rename' | 'save'}`
  | `queue.${'enqueue' | 'update'}`
  | 'plan.run'

export type RemoteQueueAction =
  'beginEdit' | 'cancelEdit' | 'edit' | 'resolveAccepted' | 'pause' | 'resume' | 'remove' | 'move'

/** An uploaded file that a message names. Further fields are kept and come back with the message. */
export interface RemoteAttachment {
  id: string
  name: string
  size: number
  sha256: string
  mime?: string
}

/** Lets one run of a cloud plan happen. */
export interface PlanRunContext {
  plan_id: string
  /** However often it comes, the run happens once. */
  execution_id: string
  binding_revision: number
  /** Unix seconds. */
  expires_at: number
  max_run_minutes: number
  result_required: boolean
}

/** A change that a phone or a window asks of a host. Each kind reads only its own fields, and checks them itself. */
export interface RemoteWorkspaceOperation {
  /** Chosen by the client. The host executes each at most once. */
  operation_id: string
  kind: RemoteOperationKind
  project_id?: string
  session_id?: string
  name?: string
  patch?: { name?: string; description?: string }
  expected_revision?: number
  max_concurrent_subagents?: number

  text?: string
  effort?: AgentEffort
  permission?: RemotePermission
  /** Only together with `full` or `full_control`. */
  permission_confirmed?: boolean
  attachments?: RemoteAttachment[]

  /** The turn that the client saw. */
  turn_id?: string
  approval_id?: ApprovalRequest['id']
  decision?: 'accept' | 'decline' | 'cancel'
  question_key?: string
  answers?: string[]

  queue_action?: RemoteQueueAction
  queue_item_id?: string
  before_id?: string | null

  path?: string
  target?: string
  paths?: string[]
  version?: string
  file_text?: string

  directory_ref?: string | null
  directory_path?: string | null
  /** False: the chosen folder itself becomes the project's. */
  create_directory?: boolean

  plan_context?: PlanRunContext
  /** Asks only for the receipt: a run that hasn't begun never will. */
  plan_reconcile_only?: boolean
}

export interface OperationResult {
  project_id?: string
  session_id?: string
  turn_id?: string
  execution_id?: string
  revision?: number
  path?: string
  previous_path?: string
}

export interface OperationFailure {
  code?: string
  message?: string
  /** A folder for the project may have been made. */
  directory_created?: boolean
}

/** `prepared` is only ever in the host's journal. `uncertain`: it may have taken effect, and is never tried again. */
export type OperationReceipt =
  | { status: 'prepared'; result?: undefined }
  | { status: 'applied'; result: OperationResult | DirectoryListing }
  | { status: 'rejected' | 'uncertain'; result: OperationFailure }

export interface RemoteFolder {
  name: string
  path: string
  /** Signed by the host, which trusts no other way of naming a folder that it handed out. */
  directory_ref: string
}

export interface DirectoryListing extends RemoteFolder {
  /** The home folder, then the projects' folders. */
  roots: RemoteFolder[]
  parent_ref: string | null
  /** The client may also type a path. */
  path_input: boolean
  items: Omit<RemoteFolder, 'path'>[]
  truncated: boolean
}

/** The id under which an operation's message is queued, sent and shown. */
export const remoteMessageId = (operationId: string): string => `mobile-${operationId}`
