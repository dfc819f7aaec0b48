import type { ConversationRef } from '../../../common/account/index.ts'
import { offerDownload } from '../../base/index.ts'
import { type CollaborationFileEntry, imageEntryKey, messageFileEntries } from '../history/file-entries.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'

/** Hands the file to the window's own download, unless `signal` was aborted while it came. */
export async function downloadCollaborationFile(
  entry: CollaborationFileEntry,
  { name = entry.file_name || 'attachment', signal }: { name?: string; signal?: AbortSignal } = {},
): Promise<void> {
  offerDownload(await CollaborationApi.fileDownload(entry, signal), name)
}

/** An entry from the view cache has lost its paths for saving and for downloading, but not the right to them. */
export function canSaveToDrive({ save_path, download_path, content_path }: CollaborationFileEntry): boolean {
  return Boolean(save_path || (content_path && !download_path))
}

export async function saveEntryToDrive(conversation: ConversationRef, entry: CollaborationFileEntry) {
  return CollaborationApi.saveFileToDrive(
    entry.save_path ? entry : ((await readEntryAnew(conversation, entry)) ?? entry),
  )
}

/** The same file as the service describes it now. Nothing when it has been recalled. */
export async function readEntryAnew(
  conversation: ConversationRef,
  entry: CollaborationFileEntry,
  signal?: AbortSignal,
) {
  const context = await CollaborationApi.messageContext(conversation, entry.message_id, { signal })
  return context.flatMap(messageFileEntries).find(other => imageEntryKey(other) === imageEntryKey(entry))
}
