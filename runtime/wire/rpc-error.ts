import { rpcErrorCodes } from '../../common/runtime/index.ts'

/** Thrown by a handler to answer its request with this code and text. */
export class RpcError extends Error {
  override readonly name = 'RpcError'

  constructor(
    message: string,
    readonly code: number = rpcErrorCodes.invalidRequest,
  ) {
    super(message)
  }
}
