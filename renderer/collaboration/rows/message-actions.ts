/*
 * Carries out what a user can do with one message, bound to its conversation and to the pane
 * around it. Work that can fail reports through the pane's feedback, either directly or by way of
 * `feedback.attempt`, which gets a failure text and the work. A pin change or a recall ends with
 * `onChanged`. `messagePreviewText` stands apart and reduces a message to plain text.
 */
import type { CollaborationMessage, MessageMetadata } from '../../../common/collaboration/index.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { askDesktop } from '../../base/index.ts'
import type { Translate } from '../../i18n/index.ts'
import { copyMessageImage } from '../content/copy-image.ts'
import { downloadCollaborationFile, saveEntryToDrive } from '../content/file-transfers.ts'
import type { MessageMenuTarget } from '../content/message-menu-target.ts'
import type { ConversationStore } from '../conversation/conversation-store.ts'
import type { CollaborationFileEntry } from '../history/file-entries.ts'
import { replyDraftFromMessage } from '../history/quotes.ts'
import { canRecallNow } from '../history/recall-window.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { toggleMessagePin } from '../service/pins.ts'
import type { MessageHost } from './message-host.ts'

export const recallOffText = '当前协作服务尚未开启消息撤回，请更新配对服务后重试。'

export interface MessageActionDependencies {
  chat: ConversationStore
  host: MessageHost
  message: CollaborationMessage
  /** Its pin or its quotes have changed. */
  onChanged: () => void
}

/** What can be done with one message. Each says how it went through the pane's feedback. */
export function messageActions(
  { chat, host, message, onChanged }: MessageActionDependencies,
  translate: Translate<'collaboration'>,
) {
  const { conversation } = chat
  const { feedback, principal } = host
  const isDirect = conversation.kind === 'direct'

  async function recall(): Promise<void> {
    // Checked again right before the call, as the time may run out while the menu is open. The
    // error ends in the `feedback.attempt` that runs this function.
    if (!canRecallNow(message, principal.id)) throw new Error('The time for a recall is up')
    const { recalled_at } = await CollaborationApi.recallMessage(conversation, message.message_id)
    // From here on the service has agreed; a refusal throws above and leaves everything as it was.
    // The text is remembered before the store is told of the recall.
    host.recalledTexts.remember(conversation.id, message)
    chat.takeRecall(message.message_id, recalled_at)
    host.onRecalled(message.message_id, recalled_at)
    // The store may have ended while the service was answering. The recall still counts, and only
    // the notice is dropped.
    if (!chat.ended) feedback.showStatus('消息已撤回')
    onChanged()
  }

  return {
    async copyText(text: string) {
      // A failure comes back as an answer without `ok`, so it is read from there and not caught.
      const answer = await askDesktop(() => window.desktop.copyText(text))
      if (answer.ok) feedback.showCopied()
      else feedback.showError(isDirect ? translate('direct.copyFailed') : answer.message)
    },
    copyImage: (target: MessageMenuTarget) =>
      copyMessageImage(target).then(
        () => feedback.showCopied(),
        error => feedback.showError(messageOf(error)),
      ),
    download: (file: CollaborationFileEntry) => feedback.attempt('下载失败', () => downloadCollaborationFile(file)),
    saveToDrive: (file: CollaborationFileEntry) =>
      feedback.attempt(isDirect ? translate('direct.fileSaveFailed') : '保存失败', async () => {
        const { file_name: name } = await saveEntryToDrive(conversation, file)
        feedback.showStatus(isDirect ? translate('direct.fileSaved', { name: name ?? '' }) : '已保存到云盘')
      }),
    togglePin: (pin: MessageMetadata['pin']) =>
      feedback.attempt('Pin 操作失败，请刷新重试', async () => {
        // The notice follows the state that comes back, not the `pin` passed in, which may be out
        // of date.
        const { pinned } = await toggleMessagePin(conversation, message.message_id, pin)
        feedback.showStatus(pinned ? '已 Pin，会话成员可见' : '已取消 Pin')
        onChanged()
      }),
    // With recalls switched off, or no `tools` at all, a click explains why: the menu only marks
    // the item `aria-disabled` and still passes it this handler.
    recall: () =>
      host.tools?.message_recall ? feedback.attempt('撤回失败，请刷新重试', recall) : feedback.showError(recallOffText),
    quote() {
      const senderId = message.sender_principal_id
      // `personOf` knows other people only, so one's own name comes from `principal`. A missing or
      // empty name gets a general word below.
      const author = senderId === principal.id ? principal.display_name : host.personOf(senderId).name
      host.onReply(replyDraftFromMessage(message, author || '成员'))
    },
  }
}

/** What stands for a message where only text will do. Nothing for one that has none. */
export function messagePreviewText({
  message_type,
  composition,
  body,
  file_name,
}: Partial<CollaborationMessage>): string | undefined {
  // Stickers count by their label. An empty array makes `flatMap` drop a part, so a sticker
  // without a label and parts of other kinds leave no blank line.
  const texts = composition?.parts.flatMap(part => {
    if (part.kind === 'sticker') return part.label ?? []
    return part.kind === 'text' ? part.text : []
  })
  // Only the types `text` and `file` have an entry, so any other gives undefined. Parts `a` and
  // `b` are joined by a line break. A composition without words doesn't fall back to `body`; only
  // a missing composition does.
  const text = { text: texts?.join('\n') ?? body, file: file_name }[message_type ?? '']
  return text?.trim() ? text : undefined
}
