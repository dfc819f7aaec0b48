/*
 * Remembers the view and the filters of each conversation in a map that is held to a maximum size.
 * Reading adds no entry, so a conversation takes up room only once something in it was changed.
 */
import { keepNewest } from '../../../lib/pure/ring.ts'
import type { ConversationTool } from '../service/tool-pages.ts'
import { type ConversationToolFilter, emptyFilter } from './results/tool-filter.ts'

const maxConversations = 20

export type MainView = 'messages' | 'files'

export interface RememberedTools extends Record<ConversationTool, ConversationToolFilter> {
  view: MainView
}

const untouched: RememberedTools = {
  view: 'messages',
  files: emptyFilter,
  search: emptyFilter,
  'message-pins': emptyFilter,
}

/** How the user left the tools of each conversation. It lasts as long as the page. */
export class ToolMemory {
  private readonly conversations = new Map<string, RememberedTools>()

  read(scopeKey: string): RememberedTools {
    return this.conversations.get(scopeKey) ?? untouched
  }

  update(scopeKey: string, patch: Partial<RememberedTools>): void {
    // The patch is laid over a full record, so a first update with only the view 'files' stores
    // the empty filters too.
    keepNewest(this.conversations, scopeKey, { ...this.read(scopeKey), ...patch }, maxConversations)
  }
}
