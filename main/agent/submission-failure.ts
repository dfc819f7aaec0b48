import { DesktopError } from '../../common/errors/index.ts'
import { RuntimeRpcError, wasNotSubmitted } from './runtime-errors.ts'

/** The failure's own text, if that was written for the user. */
export function userMessageOf(error: unknown): string | undefined {
  return error instanceof DesktopError || error instanceof RuntimeRpcError ? error.message : undefined
}

/** What becomes of a queued message whose send failed. While it is `preparing` it can't have left, whatever failed. */
export function classifySubmissionFailure(
  error: unknown,
  phase?: 'preparing' | 'dispatching',
): { status: 'failed' | 'uncertain'; error: string } {
  return phase === 'preparing' || wasNotSubmitted(error)
    ? { status: 'failed', error: userMessageOf(error) ?? '连接准备未完成，消息尚未发送，内容已保留。' }
    : { status: 'uncertain', error: userMessageOf(error) ?? '消息接收状态暂未确认，内容已保留。' }
}
