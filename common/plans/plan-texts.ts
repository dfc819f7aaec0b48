/*
 * Turns the states and error codes of plans into the words that users read, and decides which run
 * states are still under way. Both tables are searched by plain string, so an unknown code or
 * state falls back to a general text or to itself.
 */
import { fieldsOf, lookUp } from '../../lib/pure/records.ts'
import { failureText } from '../../lib/pure/text/message-of.ts'

/** Of plans, runs, occurrences and results alike. */
const planStateLabels: Readonly<Record<string, string>> = {
  draft: '草稿',
  active: '已启用',
  paused: '已暂停',
  done: '已完成',
  archived: '已归档',
  pending: '等待执行',
  waiting_target: '等待电脑',
  dispatching: '正在启动任务',
  running: '执行中',
  waiting_input: '等待你处理',
  reconciling: '正在核对结果',
  cancelling: '正在停止',
  success: '已完成',
  partial: '部分完成',
  failed: '执行失败',
  cancelled: '已取消',
  expired: '已过期',
  skipped: '本次已跳过',
  waiting_result: '待回填结果',
}

export const planPermissionLabels = { read_only: '只读', workspace: '请求批准', workspace_auto: '项目内自动执行' }

/** For refused requests, and for the `reason` of runs and occurrences. */
const planErrorTexts: Readonly<Record<string, string>> = {
  PLAN_QUEUE_LIMIT: '正在执行或等待的计划较多，请等待部分任务结束后再试。',
  PLAN_MIGRATION_DISABLED: '云端计划迁移暂未开放，旧记录保持不变。',
  PLAN_COMPUTER_STARTING: '正在启动指定云电脑',
  PLAN_PROJECT_UNAVAILABLE: '项目不可用，请在原电脑核对。',
  PLAN_STOP_REQUESTED: '正在停止本次执行',
  PLAN_CANCELLED: '本次执行已取消',
  PLAN_PAUSED: '计划已暂停，本次尚未启动',
  PLAN_REVISION_CONFLICT: '计划已在其他设备修改。请保留输入，重新读取计划后再保存。',
  PLAN_IDEMPOTENCY_CONFLICT: '原操作内容已改变，请先核对原操作。',
  PLAN_TARGET_UNAVAILABLE: '电脑或项目不可用，请重新选择。',
  PLAN_SESSION_UNAVAILABLE: '会话不属于所选项目或已归档。',
  PLAN_MIGRATION_NOT_QUIESCED: '旧计划正在从原电脑自动同步，请稍后再试。',
  PLAN_PAUSE_BEFORE_REBIND: '请先暂停计划并等待正在执行的任务结束，再修改执行位置或权限。',
  PLAN_RUN_ACTIVE: '当前计划仍有执行未结束，请先核对或取消本次执行。',
  PLAN_EXECUTOR_UPGRADE_REQUIRED: '请更新所选电脑，再启用这个计划。',
  PLAN_MIGRATION_HANDOFF_REQUIRED: '旧计划正在从原电脑自动同步，请稍后再试。',
  PLANS_DISABLED: '云端计划正在准备中。',
  PLANS_READ_ONLY: '计划暂时只读，输入已保留。',
  PLAN_DISPATCH_DISABLED: '自动执行暂未开放，计划仍可保存和查看。',
  PLAN_COMPUTER_OFFLINE: '电脑未运行，等待连接',
  PLAN_SESSION_BUSY: '等待当前会话完成',
  PLAN_TRIGGER_EXPIRED: '超出等待时间，本次不再执行',
  PLAN_EXECUTION_UNCONFIRMED: '执行结果正在核对，不会重复发送',
  PLAN_PREVIOUS_RUN_ACTIVE: '上一次尚未结束，已跳过本次',
  PLAN_CONDITION_NOT_MET: '等待期限内条件未满足',
}

/**
 * `mergeRunResults` makes the result of a run editable as soon as its state isn't in this list. A
 * new state for unfinished work has to be added here, or its runs would be treated as finished.
 */
const activeRunStates = [
  'pending',
  'waiting_target',
  'dispatching',
  'running',
  'waiting_input',
  'reconciling',
  'cancelling',
]

/**
 * An unknown or absent state counts as finished.
 */
export const isPlanRunActive = (state: string | undefined): boolean => activeRunStates.includes(state ?? '')

/** A state without a label is shown as it is, unless `fallback` is given. */
export const planStateLabel = (state: string, fallback = state): string => lookUp(planStateLabels, state) ?? fallback

/**
 * The `code` of the error is looked up first: `PLAN_PAUSED` gives '计划已暂停，本次尚未启动'. Without an entry
 * for it, the error goes to `failureText` together with a text for lost connections.
 */
export function planErrorMessage(error: unknown): string {
  return lookUp(planErrorTexts, fieldsOf(error).code) ?? failureText(error, '连接暂时不可用，输入已保留。')
}

/**
 * For a bare code with no error around it. The fallback therefore points to the session rather
 * than to the connection.
 */
export const planErrorHint = (code: string): string => lookUp(planErrorTexts, code) ?? '请查看执行会话或刷新状态。'
