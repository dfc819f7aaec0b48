/*
 * Maps each refusal code of the planner to an HTTP status and a default message, and builds the
 * error from them. Callers throw what `refusal` returns; it doesn't throw by itself.
 */
import { HttpRefusal } from '../http/http-refusal.ts'

/**
 * Each entry is the status, then the message. `as const` keeps the keys and values literal, so an
 * unknown code fails type checking.
 */
const refusals = {
  PLANS_DISABLED: [403, '云端计划正在准备中。'],
  PLANS_READ_ONLY: [403, '计划暂时只读。'],
  PLAN_DISPATCH_DISABLED: [403, '自动执行暂未开放。'],
  PLAN_MIGRATION_DISABLED: [403, '云端计划迁移暂未开放。'],
  PLAN_NOT_FOUND: [404, '计划不存在或已删除。'],
  PLAN_RUN_NOT_FOUND: [404, '执行记录不存在。'],
  PLAN_OPERATION_NOT_FOUND: [404, '未找到此操作。'],
  PLAN_PROPOSAL_NOT_FOUND: [404, '计划提案不存在。'],
  PLAN_MIGRATION_NOT_FOUND: [404, '迁移记录不存在。'],
  PLAN_INVALID: [422, '计划内容无效。'],
  PLAN_REVISION_CONFLICT: [409, '计划已在其他设备修改。'],
  PLAN_RESULT_CONFLICT: [409, '执行结果已在其他设备更新。'],
  PLAN_ACTION_UNAVAILABLE: [409, '计划当前的状态不支持此操作。'],
  PLAN_NOT_DUE: [409, '还没有到计划时间，请到时间后再确认。'],
  PLAN_TARGET_UNAVAILABLE: [409, '电脑或项目不可用，请重新选择。'],
  PLAN_SESSION_UNAVAILABLE: [409, '会话不属于所选项目或已归档。'],
  PLAN_EXECUTOR_UPGRADE_REQUIRED: [409, '请更新所选电脑，再启用这个计划。'],
  PLAN_PAUSE_BEFORE_REBIND: [409, '请先暂停计划，再修改执行位置或权限。'],
  PLAN_RUN_ACTIVE: [409, '当前计划仍有执行未结束。'],
  PLAN_QUEUE_LIMIT: [409, '正在执行或等待的计划较多。'],
  PLAN_PROPOSAL_EXPIRED: [409, '计划提案已过期，请重新创建。'],
  PLAN_PROPOSAL_CANCELLED: [409, '计划提案已取消。'],
  PLAN_ALREADY_CREATED: [409, '计划已经创建。'],
  PLAN_MIGRATION_NOT_QUIESCED: [409, '旧计划尚未在原电脑停用。'],
  PLAN_MIGRATION_HANDOFF_REQUIRED: [409, '旧计划尚未交接完毕。'],
  PLAN_MIGRATION_FORBIDDEN: [403, '迁移凭据无效。'],
  PLAN_MIGRATION_SOURCE_CHANGED: [409, '旧计划与已导入的内容不一致。'],
  PLAN_MIGRATION_STAGE_ORDER: [409, '迁移步骤的顺序不对。'],
} as const

/**
 * The status comes from the table even when the caller brings its own message:
 * `refusal('PLAN_NOT_FOUND')` gives 404 with the text listed above.
 */
export function refusal(code: keyof typeof refusals, message: string = refusals[code][1]): HttpRefusal {
  return new HttpRefusal(refusals[code][0], code, message)
}
