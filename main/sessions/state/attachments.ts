import { join } from 'node:path'
import type { StagedAttachment } from '../../../common/files/index.ts'
import { documentToDraft } from '../../../common/workbench/index.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { AttachmentStaging } from '../../files/index.ts'
import type { SessionContext } from '../session-context.ts'
import type { DesktopState } from './desktop-state.ts'

/** Those in a session's draft and queue, each once. */
export function unsentAttachments(data: DesktopState, sessionId: string): StagedAttachment[] {
  const { items = [], removed, backup } = data.composers[sessionId] ?? {}
  const queued = [...items, ...(removed ? [removed.item] : [])].map(({ document }) => documentToDraft(document))
  const attachments = [data.drafts[sessionId], ...queued, backup].flatMap(draft => draft?.attachments ?? [])
  return [...new Map(attachments.map(attachment => [attachment.id, attachment])).values()]
}

/** Removes the staged files to which nothing refers any more. One that resists stays for the next time. */
export async function collectAttachments({ data, home, report }: SessionContext): Promise<void> {
  const staging = new AttachmentStaging(join(home, 'attachments'), true)
  for (const id of unreferencedAttachments(data)) {
    try {
      await unlessMissing(staging.restore([{ id }]).then(() => staging.remove(id)))
      delete data.managedAttachments[id]
    } catch (error) {
      report(error)
    }
  }
}

function unreferencedAttachments(data: DesktopState): Set<string> {
  const ids = new Set(Object.keys(data.managedAttachments).filter(id => !data.historyAttachments[id]))
  if (ids.size === 0) return ids
  for (const sessionId of Object.keys({ ...data.drafts, ...data.composers })) {
    for (const { id } of unsentAttachments(data, sessionId)) ids.delete(id)
  }
  if (ids.size === 0) return ids
  for (const { attachments } of Object.values(data.userMessages).flatMap(records => Object.values(records))) {
    for (const { id } of attachments) ids.delete(id)
  }
  return ids
}
