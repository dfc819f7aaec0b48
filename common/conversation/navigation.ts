import type { TranscriptEntry } from '../questions/index.ts'

/** Its text is cut and its images are only named, so that the index of a long conversation stays small. */
export interface NavigationEntry extends TranscriptEntry {
  turnId: string
}

/** All that the user said in a thread, of which only some pages may be loaded. Both lists are in history order. */
export interface NavigationIndex {
  turnIds: string[]
  entries: NavigationEntry[]
}

export interface ConversationSearchRequest {
  sessionId: string
  query: string
  cursor?: string | null
}

export interface ConversationSearchMatch {
  /** Of the item. */
  id: string
  author: '用户' | '智能体'
  snippet: string
  /** Where the match lies in the snippet. */
  start: number
  length: number
}

export interface ConversationSearchPage {
  matches: ConversationSearchMatch[]
  nextCursor: string | null
  /** How many items were looked through. */
  scanned: number
}
