export const rpcErrorCodes = {
  parseError: -32700,
  invalidRequest: -32600,
  methodNotFound: -32601,
  invalidParams: -32602,
  internalError: -32603,
  /** The client's own refusal of a server request. */
  refused: -32000,
  /** The runtime can't say whether it took a message. */
  submissionUnknown: -32080,
} as const

/** Texts that the client matches whole, each followed by a thread's id. */
export const noRolloutText = 'no rollout found for thread id '
export const threadNotFoundText = 'thread not found: '

export interface GatewayFailure {
  code: string
  requestId: string | null
  httpRequestId: string | null
  reasonCode: string | null
  stage: string | null
  retryAction: string | null
  chargeState: string | null
}

export type TurnErrorName =
  | 'contextWindowExceeded'
  | 'sessionBudgetExceeded'
  | 'usageLimitExceeded'
  | 'rateLimitExceeded'
  | 'serverOverloaded'
  | 'unauthorized'
  | 'sandboxError'
  | 'responseStreamDisconnected'
  | 'responseStreamConnectionFailed'
  | 'httpConnectionFailed'
  | 'threadRollbackFailed'
  | 'other'

export interface TurnError {
  message: string
  divurErrorInfo: TurnErrorName | { gatewayRequestFailed: GatewayFailure }
  /** The body of the model service's refusal, where there was one. */
  additionalDetails: string | null
}
