import type { StagedAttachment } from '../../../common/files/index.ts'
import { documentToDraft } from '../../../common/workbench/index.ts'
import type { SendingConnection, SendingState } from './queue-host.ts'

const missingText = '部分附件不可用，请移除后重新添加。'

/** Those in a session's draft and queue, each once. */
export function unsentAttachments(
  { composers, drafts }: Pick<SendingState, 'composers' | 'drafts'>,
  sessionId: string,
): StagedAttachment[] {
  const { items = [], removed, backup } = composers[sessionId] ?? {}
  const unsent = removed ? [...items, removed.item] : items
  const queued = unsent.map(({ document }) => documentToDraft(document))
  const attachments = [drafts[sessionId], ...queued, backup].flatMap(draft => draft?.attachments ?? [])
  return [...new Map(attachments.map(attachment => [attachment.id, attachment])).values()]
}

/** Tells the user when a file has gone that is yet to be sent. */
export async function restoreUnsentAttachments(
  data: SendingState,
  sessionId: string,
  connection: SendingConnection,
): Promise<void> {
  await connection.restoreAttachments(unsentAttachments(data, sessionId)).catch(() => {
    connection.state.error = missingText
  })
}

/** After a removal: the advice to remove what is missing goes with the last such file. */
export async function reviewMissingAttachments(
  data: SendingState,
  sessionId: string,
  connection: SendingConnection,
): Promise<void> {
  if (connection.state.error !== missingText) return
  connection.state.error = undefined
  await restoreUnsentAttachments(data, sessionId, connection)
  connection.changed()
}
