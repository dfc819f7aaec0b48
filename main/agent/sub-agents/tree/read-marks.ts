/*
 * Cleans stored read marks and adds new ones, so that unread ids are also among the completed
 * ones.
 */
import type { AgentReadState } from '../../../../common/conversation/index.ts'
import { fieldsOf, isTextBetween } from '../../../../lib/pure/records.ts'

const maxMarks = 2048

const isMessageId = (id: unknown): id is string => isTextBetween(id, 1, 512)

function messageIdsIn(list: unknown): string[] {
  return Array.isArray(list) ? [...new Set(list.filter(isMessageId))].slice(-maxMarks) : []
}

export function normalizeReadState(stored: unknown): AgentReadState {
  const completed = messageIdsIn(fieldsOf(stored).completed)
  const known = new Set(completed)
  return { completed, unread: messageIdsIn(fieldsOf(stored).unread).filter(id => known.has(id)) }
}

/** Changes the marks in place. Returns whether the message is new to them. */
export function markCompleted(read: AgentReadState, id: string, isWatched: boolean): boolean {
  if (!isMessageId(id) || read.completed.includes(id)) return false
  read.completed.push(id)
  if (!isWatched) read.unread.push(id)
  // At 2049 marks the oldest is dropped, and its unread mark with it. `Object.assign` keeps the
  // object itself, which the tree and the session share.
  if (read.completed.length > maxMarks) Object.assign(read, normalizeReadState(read))
  return true
}
