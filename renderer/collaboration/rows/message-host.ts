import type { CollaborationBootstrap, CollaborationMessage } from '../../../common/collaboration/index.ts'
import type { Point } from '../../base/index.ts'
import type { MessageMenuTarget } from '../content/message-menu-target.ts'
import type { ActionFeedback } from '../conversation/action-feedback.ts'
import type { ForwardStore } from '../conversation/forward-store.ts'
import type { RecallTextMemory } from '../conversation/recall-text-memory.ts'
import type { CollaborationFileEntry } from '../history/file-entries.ts'
import type { ReplyDraft } from '../history/quotes.ts'

/** What the rows of a conversation and their menu need of the pane around them. */
export interface MessageHost {
  principal: CollaborationBootstrap['principal']
  tools: CollaborationBootstrap['conversation_tools']
  feedback: ActionFeedback
  recalledTexts: RecallTextMemory
  forwarding: ForwardStore
  mayForward: boolean
  /** Of somebody else. The name is absent while it isn't known. */
  personOf(principalId: string): { name?: string | null; avatarPath?: string | null }
  onOpenFile(entry: CollaborationFileEntry): void
  onLocate(messageId: string): void
  onReply(reply: ReplyDraft): void
  /** Returns whether the composer took it. */
  onRestoreText(text: string): boolean
  /** The list's last message may be the one. */
  onRecalled(messageId: string, recalledAt: string): void
  /** Only a group has discussions. */
  onDiscuss?(message: CollaborationMessage): void
}

export interface MenuRequest {
  messageId: string
  at: Point
  target: MessageMenuTarget
}
