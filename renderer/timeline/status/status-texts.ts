import {
  type ConversationState,
  isFinalStatus,
  isWaitingForInput,
  type ModelActivity,
  turnIdOf,
} from '../../../common/conversation/index.ts'

const isWorking = ({ status }: ConversationState) => status === 'starting' || status === 'running'
const isDisconnected = ({ recovery }: ConversationState) => recovery !== undefined && recovery.phase !== 'recovered'

/** The model's silence is no news while the user is being waited for or the connection is down. */
export function shownModelActivity(state: ConversationState): ModelActivity | undefined {
  return isWorking(state) && state.approvals.length === 0 && !isDisconnected(state) ? state.modelActivity : undefined
}

/** Nothing while another line tells what is going on. */
export function composerStatusText(state: ConversationState | null | undefined, sending: boolean): string | undefined {
  if (state?.status === 'stopping') return undefined
  if (!state || !isWorking(state)) return sending ? '正在发送…' : undefined
  if (isWaitingForInput(state) || state.error || state.modelActivity || isDisconnected(state)) return undefined
  const last = state.items.findLast(({ id }) => !state.turnId || turnIdOf(id) === state.turnId)
  const isReplying = last?.type === 'agentMessage' && last.text.trim() !== '' && !isFinalStatus(last.status)
  return isReplying ? '正在回复…' : '思考中…'
}
