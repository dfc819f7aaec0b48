/*
 * Cuts items and the composer queue down to what a remote client gets. Items are filtered, then
 * rebuilt field by field, so a new field stays behind until projectItem names it; the queue is
 * copied whole except for two fields, then loses its inline picture data.
 */
import type { RemoteAttachment, RemoteComposer, RemoteItem } from '../../../common/remote/index.ts'
import type { ComposerQueue } from '../../../common/workbench/index.ts'

const shownTypes = new Set([
  'userMessage',
  'agentMessage',
  'reasoning',
  'commandExecution',
  'fileChange',
  'dynamicToolCall',
  'mcpToolCall',
  'webSearch',
  'collabAgentToolCall',
])

const standInTexts: Record<string, string> = { commandExecution: '执行命令', fileChange: '修改文件' }

/** The little that a phone draws of each item. */
export function projectRemoteItems(items: readonly RemoteItem[]): RemoteItem[] {
  const shown = items.filter(
    ({ type, imageView, deliverables }) => shownTypes.has(type) || imageView?.show || deliverables,
  )
  return shown.map(projectItem)
}

function projectItem(item: RemoteItem): RemoteItem {
  const { id, type, status, phase, clientId, sentAt, cloudAttachments, detail, imageView, deliverables } = item
  const text = item.text || (standInTexts[type] ?? '')
  const rest = type === 'reasoning' ? { reasoning: item.reasoning } : { detail, imageView, deliverables }
  return { id, type, text, status, phase, clientId, sentAt, cloudAttachments, ...rest }
}

/** The client fetches a queued picture from where it uploaded it. */
export function projectRemoteComposer(
  { backup: _backup, removed: _removed, ...queue }: ComposerQueue,
  attachmentsByMessage: Record<string, RemoteAttachment[]> = {},
): RemoteComposer {
  // The loop deletes from this deep copy, so the queue that was passed in keeps its data URLs.
  const composer: RemoteComposer = { ...structuredClone(queue), attachmentSources: {} }
  for (const { document } of composer.items) {
    const attachments = document.parts.flatMap(part => (part.type === 'attachment' ? part.attachment : []))
    for (const [index, attachment] of attachments.entries()) {
      delete attachment.dataURL
      // Sources are matched by position: the second attachment of a message takes the second entry
      // stored for it, so both lists need the same order.
      const source = attachmentsByMessage[document.id]?.[index]
      if (source) composer.attachmentSources[attachment.id] = { ...source }
    }
  }
  return composer
}
