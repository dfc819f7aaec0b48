/*
 * Holds the approval and sandbox settings in the two forms the protocol uses: a thread gives a
 * bare mode, a turn gives a policy object with options. `sandboxPolicyOf` leads from the first to
 * the second; there is no way back here, since a mode can't carry the options.
 */
import * as v from 'valibot'

export const approvalPolicySchema = v.picklist(['on-request', 'never'])
export type ApprovalPolicy = v.InferOutput<typeof approvalPolicySchema>

/** How a thread names its sandbox. */
export const sandboxModeSchema = v.picklist(['read-only', 'workspace-write', 'danger-full-access'])
export type SandboxMode = v.InferOutput<typeof sandboxModeSchema>

/** How a turn names it. */
export const sandboxPolicySchema = v.variant('type', [
  v.object({ type: v.literal('readOnly') }),
  v.object({ type: v.literal('dangerFullAccess') }),
  v.object({
    type: v.literal('workspaceWrite'),
    writableRoots: v.optional(v.array(v.string()), () => []),
    networkAccess: v.optional(v.boolean(), false),
    excludeTmpdirEnvVar: v.optional(v.boolean(), false),
    excludeSlashTmp: v.optional(v.boolean(), false),
  }),
])
/**
 * The output type, so the four options of `workspaceWrite` are required here although a sender may
 * omit them.
 */
export type SandboxPolicy = v.InferOutput<typeof sandboxPolicySchema>

export interface ThreadPermissions {
  approvalPolicy: ApprovalPolicy
  approvalsReviewer: 'user'
  sandbox: SandboxMode
}

export interface TurnPermissions {
  approvalPolicy: ApprovalPolicy
  approvalsReviewer: 'user'
  sandboxPolicy: SandboxPolicy
}

export function sandboxPolicyOf(mode: SandboxMode): SandboxPolicy {
  if (mode === 'read-only') return { type: 'readOnly' }
  if (mode === 'danger-full-access') return { type: 'dangerFullAccess' }
  // Reached by `workspace-write`, and by any mode later added without a branch of its own. The
  // values equal the schema's defaults, so parsing a bare `workspaceWrite` gives the same policy.
  return {
    type: 'workspaceWrite',
    writableRoots: [],
    networkAccess: false,
    excludeTmpdirEnvVar: false,
    excludeSlashTmp: false,
  }
}
