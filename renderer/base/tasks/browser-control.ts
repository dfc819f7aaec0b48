import type { BrowserControlTarget, BrowserLease } from '../../../common/workbench/index.ts'

type LeaseMark = Partial<Pick<BrowserLease, 'executionTaskId' | 'cycleId' | 'operationId'> & { epoch: number }>

/** What is read here of a task's browser. */
interface BrowserTaskState {
  taskId: string
  ownerEpoch?: string
  /** The tab in which the agent works. */
  executionId?: string | null
  /** The tab that is shown. */
  activeId: string | null
  tabs: { id: string }[]
  lease?: LeaseMark & Pick<BrowserLease, 'phase'>
}

/** The state of a task's browser that a failure was about. */
export interface ControlLease extends LeaseMark {
  taskId: string
  ownerEpoch?: string
  tabId: string | null
  /** Milliseconds since the epoch. */
  createdAt: number
}

const resumePrefix = /^网页恢复未完成：/
const userInteractingText = '网页输入状态暂未就绪，尚未恢复智能体操作。请稍候再点击“继续网页操作”。'

const browserControlErrors = new Map([
  ['USER_INTERACTING', userInteractingText],
  ['STALE_CONTROL', '网页任务状态已变化，请查看最新状态后再操作。'],
  ['OWNER_MISMATCH', '账号已变化，请在当前账号重新打开任务。'],
  ['TAB_NOT_FOUND', '执行网页已关闭。会话仍保留，请选择有效网页后继续；待处理的人工操作仍需完成。'],
  ['TAB_CLOSED', '网页已关闭，请选择其他网页或新建网页。'],
  ['TASK_UNAVAILABLE', '此任务已结束、已归档或不可用，请重新选择任务。'],
  ['HITL_PENDING', '请先在主对话中处理待回答的问题，再继续网页操作。'],
  ['APPROVAL_PENDING', '请先在主对话中处理待确认的操作。'],
  ['AUTH_REQUIRED', '登录状态已失效，请重新登录后继续。'],
  ['CANCEL_UNCONFIRMED', '网页操作停止尚未确认，请重试取消。'],
  ['QUEUE_EDITING', '请先完成主对话中排队消息的编辑。'],
  ['DRAFT_SAVE_FAILED', '未能完成当前内容的保存或导航确认，仍保留在当前页面。'],
  ['DRAFT_SAVE_TIMEOUT', '保存当前内容超时，仍保留在当前页面，请稍后重试。'],
  ['RESUME_DISPATCH_UNCERTAIN', '上次继续请求的结果尚未确认，请等待任务状态更新。'],
  ['RESUME_DISPATCH_TIMEOUT', '等待任务恢复超时，请确认任务状态后重试。'],
])

/** They are about the task, so no change of its lease or its tabs ends them. */
const stickyWords = [
  'TASK_UNAVAILABLE',
  'OWNER_MISMATCH',
  'HITL_PENDING',
  'APPROVAL_PENDING',
  'RESUME_DISPATCH_UNCERTAIN',
  'PREVIOUS_DISPATCH_UNCONFIRMED',
]

export function isLastingControlError(message: string): boolean {
  return stickyWords.includes(message)
}

export function browserControlErrorText(message: string): string {
  return browserControlErrors.get(message.replace(resumePrefix, '')) ?? message
}

export function browserControlTarget(entry: BrowserControlTarget): BrowserControlTarget {
  const { taskId, executionTaskId, tabId, ownerEpoch, epoch, operationId } = entry
  return { taskId, executionTaskId, tabId, ownerEpoch, epoch, operationId }
}

export function buildControlLease(
  state: BrowserTaskState,
  taskId: string,
  tabId = state.executionId ?? null,
): ControlLease {
  const { executionTaskId, cycleId, operationId, epoch } = state.lease ?? {}
  const { ownerEpoch } = state
  return { taskId, ownerEpoch, executionTaskId, cycleId, operationId, epoch, tabId, createdAt: Date.now() }
}

/** Returns the message of a kept failure, or the empty text when it is no longer about what is on screen. */
export function controlErrorApplies(
  kept: { message: string; scope: ControlLease } | undefined,
  state: BrowserTaskState | undefined,
): string {
  if (!kept || !state) return kept?.message ?? ''
  const { message, scope } = kept
  const isOtherOwner = scope.ownerEpoch !== undefined && scope.ownerEpoch !== state.ownerEpoch
  if (scope.taskId !== state.taskId || isOtherOwner) return ''
  if (isLastingControlError(message)) return message
  const agentIsBack = browserControlErrorText(message) === userInteractingText && state.lease?.phase === 'agent'
  return isSameLease(scope, state.lease) && isTabInUse(scope.tabId, state) && !agentIsBack ? message : ''
}

function isSameLease(one: LeaseMark, other: LeaseMark = {}): boolean {
  return (['executionTaskId', 'cycleId', 'operationId', 'epoch'] as const).every(field => one[field] === other[field])
}

function isTabInUse(tabId: string | null, { tabs, executionId, activeId }: BrowserTaskState): boolean {
  return !tabId || (tabs.some(({ id }) => id === tabId) && (tabId === executionId || tabId === activeId))
}
