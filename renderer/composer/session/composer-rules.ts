/*
 * Derives what the composer shows and permits from the session's view, the typed text and a lock.
 * `readComposer` gathers the facts, and its helpers settle the primary button's mode, the queue to
 * display and the reason why the model can't be switched. Nothing is stored or changed here, so
 * each call reflects just its arguments.
 */
import { type ConversationStatus, isActiveStatus } from '../../../common/conversation/index.ts'
import { isHitlOpen } from '../../../common/questions/index.ts'
import { describeQuotaError } from '../../../common/turn-failures/index.ts'
import type { WorkbenchView } from '../../../common/workbench/index.ts'

export type ComposerView = Pick<
  WorkbenchView,
  | 'sessionId'
  | 'projectId'
  | 'draft'
  | 'composer'
  | 'state'
  | 'agentTree'
  | 'pendingSteers'
  | 'hasUnresolvedSteer'
  | 'forkSource'
>

export type ComposerFacts = ReturnType<typeof readComposer>

const executionLabels: Record<ConversationStatus, string> = {
  idle: '未开始',
  starting: '正在启动',
  running: '进行中',
  stopping: '正在停止',
  completed: '已完成',
  interrupted: '已停止',
  failed: '失败',
}

/** What the composer offers and says, given the session and what is typed. */
export function readComposer(view: ComposerView, text: string, locked: boolean) {
  const { state, composer: queue } = view
  const active = isActiveStatus(state?.status)
  const waitingHitl = Object.values(state?.interactions?.hitl ?? {}).some(isHitlOpen)
  const waitingApproval = Boolean(state?.approvals.length)
  // Spaces alone are no message, but an attachment without text is.
  const hasMessage = text.trim() !== '' || view.draft.attachments.length > 0
  const canSend = hasMessage && !locked
  // Holds the error only if it is recognised as one of quota. The label then says paused, ahead of
  // any other.
  const quotaError = state?.error && describeQuotaError(state.error) ? state.error : undefined
  // An open question outranks the status of the turn. Without a state there is no label.
  const usualLabel = waitingHitl ? '等待答复' : state ? executionLabels[state.status] : undefined
  const usualPlaceholder = active ? '继续输入，可加入队列或调整方向…' : '描述任务，或引用项目中的文件…'
  return {
    locked,
    canSend,
    waitingHitl,
    waitingApproval,
    quotaError,
    visibleQueue: withoutSteers(view),
    mode: modeOf(active, hasMessage, queue.editingId !== undefined),
    offersSteer: active && !queue.editingId,
    canSteer: canSend && !waitingHitl && !waitingApproval && state?.status === 'running',
    // A turn that is still starting has yet to take its permission.
    isPermissionDeferred:
      active &&
      state?.status !== 'starting' &&
      (state?.effectivePermission === 'workspace') !== (queue.permission === 'workspace'),
    modelLockReason: findModelLockReason(view, active || waitingHitl || waitingApproval),
    executionLabel: quotaError ? '已暂停' : usualLabel,
    placeholder: waitingHitl ? '等待答复，可继续输入并加入队列…' : usualPlaceholder,
  }
}

function modeOf(active: boolean, hasMessage: boolean, isEditing: boolean): 'saveEdit' | 'stop' | 'queue' | 'send' {
  // An edit wins even in mid-turn with an empty box, where the stop button would otherwise stand.
  if (isEditing) return 'saveEdit'
  if (!active) return 'send'
  return hasMessage ? 'queue' : 'stop'
}

/** A message that has become a steer stands in the conversation from then on. */
function withoutSteers({ composer: queue, pendingSteers }: ComposerView) {
  // A steer in any other status leaves its item visible in the queue.
  const steered = pendingSteers.filter(({ status }) => status === 'sending' || status === 'accepted')
  return {
    ...queue,
    items: queue.items.filter(({ document }) => !steered.some(({ item }) => item.clientId === document.id)),
  }
}

/**
 * Gives the first reason that holds: running work, then the queue, then open steers. Undefined
 * means that the model may be switched.
 */
function findModelLockReason(view: ComposerView, isWorking: boolean): string | undefined {
  const { agentTree, composer: queue, pendingSteers } = view
  // An agent in the tree may still be active or waiting for input when the main turn is not.
  if (isWorking || agentTree?.nodes.some(node => isActiveStatus(node.status) || node.waitingInput)) {
    return '任务及子任务结束后可切换模型'
  }
  // Counts the whole queue, so an item that is hidden as a steer locks the model too.
  if (queue.items.length > 0 || queue.editingId) return '处理完队列消息后可切换模型'
  // A steer that was already accepted still counts as open while it is in the list.
  const isSteerOpen = view.hasUnresolvedSteer || pendingSteers.some(({ status }) => status !== 'interrupted')
  return isSteerOpen ? '确认引导消息的接收结果后可切换模型' : undefined
}
