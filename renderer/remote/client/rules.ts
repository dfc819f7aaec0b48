import type {
  CloudBillingTerms,
  CloudCatalog,
  CloudComputer,
  CloudReceipt,
  CloudSessionTarget,
  CloudTaskSubmission,
} from './records.ts'

export const cloudComputerStateLabels: Partial<Record<string, string>> = {
  queued: '等待资源',
  starting: '启动中',
  ready: '可用',
  stopping: '停止中',
  stopped: '已停止',
  recovering: '恢复中',
  error: '需要处理',
}

export const taskSubmissionStatusTexts: Partial<Record<string, string>> = {
  accepted: '消息已保存，正在准备发送…',
  waiting_computer: '正在启动云端电脑，就绪后自动发送…',
  preparing_session: '正在准备会话，随后自动发送…',
  waiting_turn: '等待上一轮结束后自动发送…',
  dispatching: '正在发送…',
  uncertain: '正在核对原消息的发送结果，请勿重复发送。',
  cancelling: '正在取消发送…',
  accepted_by_runtime: '消息已发送，正在同步会话…',
  cancelled: '发送已取消，内容已保留。',
  expired: '等待已超时，内容已保留。',
  rejected: '发送未完成，内容已保留。',
}

export const stateLabelOf = ({ state }: CloudComputer): string => cloudComputerStateLabels[state] ?? '状态待更新'

export const canBeStarted = ({ state }: CloudComputer): boolean => state === 'stopped' || state === 'error'

export function cloudTargetKey({ computerId, projectId, sessionId }: CloudSessionTarget): string {
  return JSON.stringify([computerId, projectId, sessionId ?? null])
}

/** What a request that may start metered running says of the terms that the user was shown. */
export function billingConsentFields(terms: CloudBillingTerms | undefined) {
  return terms ? { billing_rules_version: terms.rules_version, tariff_version: terms.tariff_version } : {}
}

/** The terms that the computer's offer has now, which needn't be those that it last ran under. */
export function currentTermsOf(computer: CloudComputer, catalog: CloudCatalog): CloudBillingTerms | undefined {
  return catalog.offers.find(({ id }) => id === computer.offer_id)?.billing
}

/** An `uncertain` submission is still pending: the service goes on to find out. */
export function taskSubmissionReceipt(submission: CloudTaskSubmission): CloudReceipt {
  const { operation_id, computer_id, project_id, session_id, status } = submission
  const hasFailed = ['cancelled', 'expired', 'rejected'].includes(status)
  return {
    operation_id,
    computer_id,
    status: status === 'accepted_by_runtime' ? 'applied' : hasFailed ? 'rejected' : 'pending',
    result: { ...submission.result, project_id, ...(session_id && { session_id }) },
  }
}

export const cloudLocationOf = ({ name }: Pick<CloudComputer, 'name'>): string => `云端 · ${name}`
