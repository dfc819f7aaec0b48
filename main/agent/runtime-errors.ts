import { DesktopError } from '../../common/errors/index.ts'
import { noRolloutText, rpcErrorCodes, threadNotFoundText } from '../../common/runtime/index.ts'

export type TransportCode =
  | 'RUNTIME_ALREADY_STARTED'
  | 'RUNTIME_START_FAILED'
  | 'RUNTIME_DISCONNECTED'
  | 'RUNTIME_MESSAGE_LIMIT'
  | 'RUNTIME_PROTOCOL_ERROR'
  | 'RUNTIME_TIMEOUT'
  | 'RUNTIME_STOP_TIMEOUT'
  | 'RUNTIME_STOPPED'

export interface FailedRequest {
  method: string
  /** `written` once the line was handed to the runtime, which may then have acted on it. */
  stage: 'prepared' | 'written'
}

/** The connection to the runtime failed. Its messages are for the log, not for the user. */
export class RuntimeTransportError extends Error {
  override readonly name = 'RuntimeTransportError'
  readonly runtimeCode: TransportCode

  constructor(
    readonly code: TransportCode,
    message: string,
    readonly request?: FailedRequest,
  ) {
    super(message)
    this.runtimeCode = code
  }
}

/** The runtime answered a request with an error. */
export class RuntimeRpcError extends Error {
  override readonly name = 'RuntimeRpcError'
  readonly runtimeCode = 'RUNTIME_REQUEST_FAILED'

  constructor(
    readonly code: number,
    /** The runtime's own words, which no user sees. */
    readonly runtimeMessage = '',
  ) {
    super(
      code === rpcErrorCodes.submissionUnknown
        ? '消息接收状态暂未确认，内容已保留。'
        : '运行时明确拒绝了请求，请保留消息并重试或下一轮发送。',
    )
  }

  get submissionUnknown(): boolean {
    return this.code === rpcErrorCodes.submissionUnknown
  }

  get unsupportedRecoveryProtocol(): boolean {
    return this.isInvalidRequest && /unknown variant `turn\/(receipt|recover)`/.test(this.runtimeMessage)
  }

  get missingRolloutThreadId(): string | undefined {
    return this.findThreadId(noRolloutText)
  }

  get missingHistorySourceThreadId(): string | undefined {
    return this.findThreadId('invalid paginated history lineage for ', ': missing source rollout')
  }

  get unloadedThreadId(): string | undefined {
    return this.findThreadId(threadNotFoundText)
  }

  private get isInvalidRequest(): boolean {
    return this.code === rpcErrorCodes.invalidRequest
  }

  private findThreadId(before: string, after = ''): string | undefined {
    if (!this.isInvalidRequest) return undefined
    return new RegExp(`^${before}([0-9a-fA-F-]{36})${after}$`).exec(this.runtimeMessage)?.[1]
  }
}

const sendingMethods = ['turn/start', 'turn/steer', 'turn/input']

/** Whether a new runtime may do better. One that speaks nonsense would do so again. */
export function isRecoverableRuntimeFailure(error: unknown): boolean {
  if (!(error instanceof RuntimeTransportError)) return false
  return error.code !== 'RUNTIME_PROTOCOL_ERROR' && error.code !== 'RUNTIME_MESSAGE_LIMIT'
}

/** Whether the failure proves that the runtime hasn't taken the message, so that it may be sent again. */
export function wasNotSubmitted(error: unknown): boolean {
  if (error instanceof DesktopError) return true
  if (error instanceof RuntimeRpcError) return !error.submissionUnknown
  if (!(error instanceof RuntimeTransportError) || !error.request) return false
  return error.request.stage === 'prepared' || !sendingMethods.includes(error.request.method)
}
