import type { ApprovalDecision, UserInputQuestion } from '../runtime/index.ts'

export type ApprovalChoice = ApprovalDecision | 'answer'

/** A decision that the user owes in the current turn. */
export interface ApprovalRequest {
  /** The runtime's request id. Where the desktop itself asks, `browser:`, `sandbox:` or `playwright:` precedes it. */
  id: number | string
  method:
    | 'item/commandExecution/requestApproval'
    | 'item/fileChange/requestApproval'
    | 'item/tool/requestUserInput'
    | 'vrd/browser/approval'
    | 'vrd/sandbox/approval'
  title: string
  /** Of a command or a file change. */
  content?: { reason?: string; command?: string; cwd?: string; fileChange?: string }
  /** Shown when there is no `content`. */
  detail: string
  decisions: ApprovalChoice[]
  questions?: UserInputQuestion[]
}

export interface ApprovalInput {
  id: ApprovalRequest['id']
  decision: ApprovalChoice
  /** For `answer`, by question id. */
  answers?: Record<string, string>
}
