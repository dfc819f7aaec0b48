import type * as v from 'valibot'
import type { readCursorSchema } from '../../../common/collaboration/index.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { publishCollaborationUnread } from '../sync/unread-total.ts'
import { isWindowAttentive } from '../sync/window-presence.ts'
import type { ConversationStore } from './conversation-store.ts'

export type ReadCursor = v.InferOutput<typeof readCursorSchema>

interface ReadMarkerDependencies {
  chat: Pick<ConversationStore, 'conversation' | 'history'>
  /** The list is at its end with this message in view, and the user hasn't marked the conversation unread. */
  isSeen: (messageId: string) => boolean
  onRead: (cursor: ReadCursor) => void
}

/** Moves the read cursor to the newest message, and only when the user can have seen it. */
export class ReadMarker {
  private markedId: string | undefined
  private isSending = false

  constructor(private readonly dependencies: ReadMarkerDependencies) {}

  /** A failure is silent: the next scroll or focus tries again. */
  async markLatestRead(): Promise<void> {
    const { chat, isSeen } = this.dependencies
    const messageId = this.newestId()
    if (!messageId || messageId === this.markedId || this.isSending || !chat.history?.canMarkLatest) return
    if (!isWindowAttentive() || !document.hasFocus() || !isSeen(messageId)) return
    this.isSending = true
    await this.send(messageId).catch(() => {})
    this.isSending = false
    if (this.newestId() !== messageId) await this.markLatestRead()
  }

  private async send(messageId: string): Promise<void> {
    const { kind, id } = this.dependencies.chat.conversation
    const cursor = await CollaborationApi[kind === 'direct' ? 'markDirectRead' : 'markResearchGroupRead'](id, messageId)
    this.markedId = messageId
    this.dependencies.onRead(cursor)
    const { available = true, message_unread_total: total } =
      kind === 'direct' ? { ...cursor, available: true } : await CollaborationApi.unreadSummary()
    if (available && typeof total === 'number') publishCollaborationUnread(total)
  }

  private newestId(): string | undefined {
    return this.dependencies.chat.history?.items.at(-1)?.message_id
  }
}
