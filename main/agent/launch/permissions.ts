/*
 * Maps the permission a user chose to the approval policy and sandbox that the runtime
 * understands. Local and remote choices have separate functions because their names and rules
 * differ, but both end in the same helper, which keeps the thread and turn forms in step.
 */
import {
  type ApprovalPolicy,
  type SandboxMode,
  sandboxPolicyOf,
  type ThreadPermissions,
  type TurnPermissions,
} from '../../../common/runtime/index.ts'
import type { ExecutionPermission } from '../../../common/settings/index.ts'

/** A thread and a turn name the same permission in different words. */
export interface RuntimePermissions {
  thread: ThreadPermissions
  turn: TurnPermissions
}

/**
 * Any value other than the two full ones gets the narrower workspace sandbox with approval on
 * request.
 */
export function approvalPolicyFor(permission: ExecutionPermission): RuntimePermissions {
  const isFull = permission === 'full' || permission === 'full_control'
  return isFull ? permissionsOf('never', 'danger-full-access') : permissionsOf('on-request', 'workspace-write')
}

/** For a message that came by remote control with less than full access. */
export function cloudPermissionPolicy(permission: unknown): RuntimePermissions {
  // Never asking goes with a read-only sandbox here: what the sandbox forbids can't be approved.
  if (permission === 'read_only') return permissionsOf('never', 'read-only')
  if (permission === 'workspace') return permissionsOf('on-request', 'workspace-write')
  if (permission === 'workspace_auto') return permissionsOf('never', 'workspace-write')
  // The value is unknown in type, so an unexpected one throws and gets no default.
  throw new Error('INVALID_CLOUD_PERMISSION')
}

function permissionsOf(approvalPolicy: ApprovalPolicy, sandbox: SandboxMode): RuntimePermissions {
  // Shared by both forms, which differ only in how they name the sandbox.
  const approvals = { approvalPolicy, approvalsReviewer: 'user' } as const
  return { thread: { ...approvals, sandbox }, turn: { ...approvals, sandboxPolicy: sandboxPolicyOf(sandbox) } }
}
