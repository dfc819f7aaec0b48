/*
 * Deletes staged attachment files together with their records in managedAttachments, once neither
 * the history, an unsent message nor a stored user message names them.
 */
import { join } from 'node:path'
import { unlessMissing } from '../../../lib/system-error.ts'
import { AttachmentStaging } from '../../files/index.ts'
import { unsentAttachments } from '../queue/index.ts'
import type { SessionContext } from '../session-context.ts'
import type { DesktopState } from './desktop-state.ts'

/** Removes the staged files to which nothing refers any more. One that resists stays for the next time. */
export async function collectAttachments({ data, home, report }: SessionContext): Promise<void> {
  const staging = new AttachmentStaging(join(home, 'attachments'), true)
  for (const id of unreferencedAttachments(data)) {
    try {
      // A file that is already missing counts as removed, so its record goes as well and isn't
      // tried for ever.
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
  // Spreading both maps into one visits a session that has a draft and a composer just once.
  for (const sessionId of Object.keys({ ...data.drafts, ...data.composers })) {
    for (const { id } of unsentAttachments(data, sessionId)) ids.delete(id)
  }
  // Spares the walk through every stored message when the unsent ones have claimed all that was
  // left.
  if (ids.size === 0) return ids
  for (const { attachments } of Object.values(data.userMessages).flatMap(records => Object.values(records))) {
    for (const { id } of attachments) ids.delete(id)
  }
  return ids
}
