/*
 * Turns a refusal code into the error that the cloud computer code throws. A constant table pairs
 * each code with an HTTP status and a message in Chinese, and the one function looks the code up
 * there. It hands the HttpRefusal back without throwing it, so a caller has to write `throw
 * refusal(...)`, as the registry and the routes do.
 */
import { HttpRefusal } from '../http/http-refusal.ts'

/** None is a 429: the window would keep the operation and send it again. */
const refusals = {
  CLOUD_NOT_ENABLED: [403, '云端电脑服务暂未开放。'],
  CLOUD_SERVICE_NOT_ACTIVE: [403, '云端服务尚未开通或已到期。'],
  CLOUD_COMPUTER_NOT_FOUND: [404, '找不到这台云端电脑。'],
  CLOUD_OPERATION_NOT_FOUND: [404, '没有这个操作的记录。'],
  CLOUD_TASK_SUBMISSION_NOT_FOUND: [404, '没有这条消息的记录。'],
  CLOUD_ATTACHMENT_NOT_FOUND: [404, '找不到这个附件。'],
  CLOUD_IDEMPOTENCY_CONFLICT: [409, '该操作已有记录。'],
  CLOUD_OFFER_CHANGED: [409, '服务配置已更新。'],
  CLOUD_COMPUTER_LIMIT: [409, '已达到电脑数量上限。'],
  CLOUD_COMPUTER_NOT_READY: [409, '电脑正在启动。'],
  CLOUD_COMPUTER_UNAVAILABLE: [409, '电脑没有运行。'],
  CLOUD_STOP_NOT_CONFIRMED: [409, '电脑正在停止。'],
  CLOUD_RUNTIME_UPGRADE_REQUIRED: [409, '这台电脑不支持自动发送。'],
  CLOUD_QUEUE_FULL: [409, '等待的操作过多。'],
  CLOUD_BILLING_CONSENT_REQUIRED: [409, '请先确认额度规则。'],
  CLOUD_TARIFF_CHANGED: [409, '额度规则已更新。'],
  CLOUD_BILLING_STATE_CHANGED: [409, '额度状态已更新。'],
  CLOUD_QUOTA_INSUFFICIENT: [409, '额度不足以启动电脑。'],
  CLOUD_ADVANCE_EXHAUSTED: [409, '本次预支已用完。'],
  CLOUD_ADVANCE_NEW_COMPUTER_FORBIDDEN: [409, '预支期间不能新增电脑。'],
  CLOUD_SHUTDOWN_CHANGED: [409, '关机设置或运行状态已更新。'],
  CLOUD_SHUTDOWN_TOO_LATE: [409, '电脑已经开始关机。'],
  CLOUD_SHUTDOWN_UNAVAILABLE: [409, '电脑没有运行。'],
  CLOUD_ATTACHMENT_EXPIRED: [409, '附件已过期或已经发送。'],
  CLOUD_ATTACHMENT_STAGING_LIMIT: [409, '待发送的附件过多。'],
  CLOUD_ATTACHMENT_SIZE_INVALID: [422, '附件大小超出限制。'],
  PROJECT_ACTIVE_PLAN: [409, '项目有启用中的计划。'],
  PROJECT_PENDING_SUBMISSION: [409, '项目还有等待发送的消息。'],
} as const

/**
 * The table is `as const`, so a code that it lacks fails to compile. 'CLOUD_QUEUE_FULL', for
 * example, gives status 409, the code itself and the message beside it.
 */
export function refusal(code: keyof typeof refusals): HttpRefusal {
  const [status, message] = refusals[code]
  return new HttpRefusal(status, code, message)
}
