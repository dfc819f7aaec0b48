import { hasCode } from '../../../../common/errors/index.ts'
import type { DriveSession } from '../drive-session.ts'
import { type CloudTransferEntry, withoutFailure } from '../tasks/task-records.ts'
import type { TransferTask } from '../tasks/transfer-task.ts'
import {
  idsOf,
  isActive,
  isVoid,
  operationPath,
  pendingUploadPath,
  subjectOf,
  type UploadIds,
} from './upload-protocol.ts'

/**
 * Gives back the name and the space that a file's upload holds at the service, and returns the entry as it then is: an
 * upload that turns out to be finished completes it. Not so when its source has changed, since that is other content.
 */
export async function releaseEntry(
  task: TransferTask,
  entry: CloudTransferEntry,
  session: () => DriveSession | Promise<DriveSession>,
): Promise<CloudTransferEntry> {
  if (entry.kind !== 'file' || !entry.attempted || entry.phase === 'completed') return entry
  const finished = await cancelUnlessFinished(entry, await session()).catch(error => {
    if (!hasCode(error, 'CLOUD_OPERATION_NOT_FOUND', 'CLOUD_UPLOAD_NOT_FOUND', 'CLOUD_NODE_NOT_FOUND')) throw error
  })
  if (!finished || entry.phase === 'source-changed') return entry
  return task.save(entry.seq, { ...finished, ...withoutFailure, phase: 'completed', sent: entry.size })
}

async function cancelUnlessFinished(entry: CloudTransferEntry, session: DriveSession): Promise<UploadIds | undefined> {
  const subject = subjectOf(await session.get(operationPath(entry)), entry)
  if (isVoid(subject)) return undefined
  const ids = idsOf(subject, entry)
  if (isActive(subject)) return ids
  const { already_complete } = await session.post(pendingUploadPath(ids, 'cancel'))
  return already_complete ? ids : undefined
}
