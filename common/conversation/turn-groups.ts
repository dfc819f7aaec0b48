import { type ConversationState, type FinalStatus, isActiveStatus, isFinalStatus } from './conversation-state.ts'
import { type DisplayItem, turnIdOf } from './display-item.ts'

export interface TurnGroup {
  /** The turn id. */
  id: string
  items: DisplayItem[]
  /** Its `fileChange` items. */
  patches: DisplayItem[]
  /** The id of its first item that isn't a user message. */
  firstResponse?: string
  status: FinalStatus | 'unknown'
  /** Nothing more will be added to it. */
  settled: boolean
  /** Its beginning may lie in history that isn't loaded. */
  partial: boolean
}

type Conversation = Pick<ConversationState, 'items' | 'status' | 'turnTimings'> & { turnId?: string | null }

/** In the order of each turn's first item. */
export function groupTurns(state: Conversation, hasMoreHistory = false): TurnGroup[] {
  const turns = [...itemsByTurn(state.items)]
  return turns.map(([id, items], index) => ({
    id,
    items,
    patches: items.filter(({ type }) => type === 'fileChange'),
    firstResponse: items.find(({ type }) => type !== 'userMessage')?.id,
    ...progressOf(state, id, index === turns.length - 1),
    partial: hasMoreHistory && index === 0,
  }))
}

/** The messages that can be copied, shared and rated as the turn's answer. */
export function selectFinalAnswers(turn: Pick<TurnGroup, 'items' | 'status' | 'settled' | 'partial'>): DisplayItem[] {
  if (!turn.settled || turn.partial || !isFinalStatus(turn.status)) return []
  const messages = turn.items.filter(isFinishedMessage)
  const marked = messages.filter(({ phase }) => phase === 'final_answer')
  // Some models mark no phase at all: then their last word is the answer.
  return marked.length > 0 ? marked : messages.slice(-1).filter(({ phase }) => !phase)
}

export function turnFinalAnswers(
  state: Conversation,
  turnId: string,
  hasMoreHistory = false,
): { turn: TurnGroup; answers: DisplayItem[] } | undefined {
  const turn = groupTurns(state, hasMoreHistory).find(({ id }) => id === turnId)
  return turn && { turn, answers: selectFinalAnswers(turn) }
}

function itemsByTurn(items: readonly DisplayItem[]): Map<string, DisplayItem[]> {
  const turns = new Map<string, DisplayItem[]>()
  for (const item of items) {
    const turnId = turnIdOf(item.id)
    const turn = turns.get(turnId)
    if (turn) turn.push(item)
    else turns.set(turnId, [item])
  }
  return turns
}

function progressOf(state: Conversation, turnId: string, isLast: boolean): Pick<TurnGroup, 'status' | 'settled'> {
  const timed = state.turnTimings?.[turnId]?.status
  let status: TurnGroup['status'] = 'unknown'
  if (isFinalStatus(timed)) status = timed
  else if (isLast && isFinalStatus(state.status)) status = state.status
  // While a turn starts, its id isn't known yet.
  const isCurrent = state.turnId ? state.turnId === turnId : isLast && !isFinalStatus(timed)
  const isRunning = isActiveStatus(state.status) && isCurrent
  return { status, settled: !isRunning && (status !== 'unknown' || timed !== 'inProgress') }
}

function isFinishedMessage({ type, delivery, text, status }: DisplayItem): boolean {
  return type === 'agentMessage' && delivery !== 'async' && status !== 'inProgress' && text.trim() !== ''
}
