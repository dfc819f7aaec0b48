import type { PendingSteer, UserMessageRecord } from '../../../common/conversation/index.ts'
import type { StagedAttachment } from '../../../common/files/index.ts'
import { type DraftContent, markNotSent, type QueueItem } from '../../../common/workbench/index.ts'
import type { SendingConnection, SendingState } from './queue-host.ts'
import { withoutDataUrl } from './session-records.ts'

/** The message as the user wrote it. A steer also keeps its images, to be shown until the agent takes it up. */
export function userMessageRecord(
  { text, attachments }: DraftContent,
  steer: Pick<PendingSteer, 'turnId' | 'sentAt'> | undefined,
): UserMessageRecord {
  const files = attachments.filter(({ kind }) => kind === 'file')
  const images = attachments.filter(({ kind }) => kind === 'image')
  return {
    text,
    attachments: files.map(({ id, name, size }) => ({ id, name, kind: 'file', size })),
    ...(steer && {
      pendingSteer: {
        ...steer,
        status: 'sending',
        images: images.map(({ id, name, dataURL }) => ({ id, name, dataURL })),
      },
    }),
  }
}

/** For a message in doubt that never arrived. As a steer in doubt it would keep the session's model for good. */
export function returnToQueue({ userMessages }: SendingConnection, item: QueueItem): void {
  markNotSent(item)
  delete userMessages[item.document.id]?.pendingSteer
}

/** The files of a sent message stay as long as a session that shows them. */
export function keepForHistory(data: SendingState, sessionId: string, attachments: StagedAttachment[]): void {
  for (const attachment of attachments) {
    const { id } = attachment
    const owners = data.historyAttachments[id] ? (data.historyAttachmentOwners[id] ?? []) : []
    data.historyAttachmentOwners[id] = [...new Set([...owners, sessionId])]
    data.historyAttachments[id] = withoutDataUrl(attachment)
  }
}
