import { rpcErrorCodes } from '../../common/runtime/index.ts'

/** The connection to the runtime failed. Its messages are for the log, not for the user. */
export class RuntimeTransportError extends Error {
  override readonly name = 'RuntimeTransportError'
  readonly runtimeCode: string

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message)
    this.runtimeCode = code
  }
}

/** The runtime answered a request with an error. */
export class RuntimeRpcError extends Error {
  override readonly name = 'RuntimeRpcError'
  readonly runtimeCode = 'RUNTIME_REQUEST_FAILED'

  constructor(readonly code: number) {
    super(
      code === rpcErrorCodes.submissionUnknown
        ? '消息接收状态暂未确认，内容已保留。'
        : '运行时明确拒绝了请求，请保留消息并重试或下一轮发送。',
    )
  }
}
