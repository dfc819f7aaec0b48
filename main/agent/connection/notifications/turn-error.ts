/*
 * Translates an error of the runtime into a message for the user, a code for the diagnostics and a
 * sign of whether a retry may help. `readTurnError` tries the sources from specific to general: a
 * failure reported by the gateway, then a quota notice, then the runtime's own error name and
 * words. `placeOf` uses the resulting code and gateway data to choose where the error is filed.
 */
import type { TurnError, TurnErrorName } from '../../../../common/runtime/index.ts'
import {
  type GatewayFailure,
  parseGatewayFailure,
  quotaNoticeFromError,
  runtimeErrorCode,
} from '../../../../common/turn-failures/index.ts'
import { lookUp } from '../../../../lib/pure/records.ts'
import { clipItemText } from '../../display/item-text.ts'

/** An error of the runtime, as the user and the diagnostics are told of it. */
export interface ReadTurnError {
  /** Empty when the runtime gave no words. */
  message: string
  code: string
  /**
   * Set only when the error could be read as a gateway failure, which carries its own request ids.
   */
  gateway?: GatewayFailure
  /**
   * Set only from a quota notice.
   */
  requestId?: string
  /** A broken connection, which a retry of the runtime may get over. */
  isTransient: boolean
}

/**
 * Codes missing here get one of the two general texts in `gatewayText`.
 */
const gatewayTexts: Partial<Record<string, string>> = {
  IMAGE_UPLOAD_BUSY: '图片上传服务繁忙，请稍后重试。',
  IMAGE_FILE_NOT_FOUND: '图片已失效，请重新添加后发送。',
  CAPTURE_SPOOL_FAILED: '模型服务未能保存本次请求，请稍后重试。',
  MODEL_STREAM_FAILED: '模型响应中断，消息和执行记录已保留，请重试。',
  MODEL_UPSTREAM_RATE_LIMITED: '模型服务当前请求过多，请稍后重试。',
  MODEL_UPSTREAM_REJECTED: '模型服务拒绝了本次请求，请检查模型配置或调整内容后重试。',
}

const connectionText = '无法连接模型服务，请检查网络或模型地址后重试。'

const runtimeTexts: Partial<Record<TurnErrorName, string>> = {
  contextWindowExceeded: '对话内容已超出模型的上下文长度，请新建会话继续。',
  sessionBudgetExceeded: '本会话已达到用量上限，请新建会话继续。',
  usageLimitExceeded: '模型用量已达上限，请稍后重试。',
  rateLimitExceeded: '模型服务当前请求过多，请稍后重试。',
  serverOverloaded: '模型服务繁忙，请稍后重试。',
  unauthorized: '模型服务未通过身份验证，请重新登录或检查模型密钥。',
  sandboxError: '命令沙盒无法启动，请检查系统设置后重试。',
  responseStreamDisconnected: '模型响应中断，消息和执行记录已保留，请重试。',
  responseStreamConnectionFailed: connectionText,
  httpConnectionFailed: connectionText,
  threadRollbackFailed: '会话记录未能回退，请重新打开会话。',
}

/**
 * Compared with the result of `runtimeErrorCode`, so the spelling must match what that function
 * returns.
 */
const transientCodes = ['MODEL_STREAM_DISCONNECTED', 'MODEL_STREAM_CONNECTION_FAILED', 'MODEL_CONNECTION_FAILED']

/** `withDetail` may know more about a failure of the gateway than the runtime has passed on. */
export function readTurnError(
  error: TurnError,
  withDetail: (failure: GatewayFailure) => GatewayFailure | undefined,
): ReadTurnError {
  const code = runtimeErrorCode(error)
  const parsed = parseGatewayFailure(error.divurErrorInfo)
  // When no further detail is known, the failure as parsed is used.
  const gateway = parsed && (withDetail(parsed) ?? parsed)
  // Comes before the quota and runtime branches, so a gateway failure is never marked transient,
  // whatever its code.
  if (gateway) return { message: gatewayText(gateway), code, gateway, isTransient: false }
  const quota = quotaNoticeFromError(error)
  if (quota) return { message: quota.message, code, requestId: quota.requestId, isTransient: false }
  return { message: runtimeText(error), code, isTransient: transientCodes.includes(code) }
}

/** Where the diagnostics file an error. */
export function placeOf({ code, gateway }: Pick<ReadTurnError, 'code' | 'gateway'>, usualStage: string) {
  return {
    module: code.startsWith('IMAGE_') ? 'image_reference' : 'agent',
    stage: gateway?.stage === 'image_prepare' ? 'prepare' : usualStage,
  }
}

function gatewayText({ code }: GatewayFailure): string {
  const usual = code.startsWith('IMAGE_')
    ? '图片处理失败，请重试或重新添加图片。'
    : '模型服务未能完成本次请求，请稍后重试。'
  return gatewayTexts[code] ?? usual
}

function runtimeText({ message, divurErrorInfo }: TurnError): string {
  const words = clipItemText(message).trim()
  // A known error name wins over the runtime's words. Otherwise `cut` becomes `任务执行失败：cut`, and a
  // blank message stays empty instead of leaving a bare prefix.
  return lookUp(runtimeTexts, divurErrorInfo) ?? (words && `任务执行失败：${words}`)
}
