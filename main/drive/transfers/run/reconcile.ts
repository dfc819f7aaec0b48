/*
 * Settles what became of operations that an earlier attempt began, so that nothing finished is
 * sent twice. `reconcile` asks the service about an attempted entry and then completes it,
 * continues it or gives it a new operation id. verifyCompleted looks the other way, at entries
 * already marked complete, and fails those that the drive no longer holds as recorded. Both the
 * passes for folders and files call `reconcile` before they send anything.
 */
import { DesktopError, hasCode, isTransientConnection } from '../../../../common/errors/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { isIntegerBetween, matches } from '../../../../lib/pure/records.ts'
import { forEachConcurrently } from '../../../../lib/pure/waiting/for-each-concurrently.ts'
import type { Answer } from '../drive-session.ts'
import { type CloudTransferEntry, entrySourcePath, withoutFailure, withoutUpload } from '../tasks/task-records.ts'
import {
  completionPath,
  idsOf,
  isActive,
  isVoid,
  operationPath,
  pendingUploadPath,
  subjectOf,
} from '../upload/upload-protocol.ts'
import { fileChanged, hashUploadSource } from '../upload/upload-source.ts'
import { failEntry } from './entry-failure.ts'
import { knownParentId, type RunContext } from './run-context.ts'

const verifiedAtOnce = 3

const stale = (message: string) => new DesktopError('CLOUD_OPERATION_STALE', message)

/** Records that the drive holds the entry, as the node or version that the service has named. */
export function completeEntry({ task }: RunContext, entry: CloudTransferEntry, subject: Answer): CloudTransferEntry {
  const ids = idsOf(subject, entry)
  return task.saveProgress(entry.seq, { ...ids, ...withoutFailure, phase: 'completed', sent: entry.size })
}

/** Makes an entry that was attempted agree with the service, before anything is sent again. */
export async function reconcile(
  run: RunContext,
  entry: CloudTransferEntry,
  parentId: string | null,
): Promise<CloudTransferEntry> {
  // Nothing was ever sent under this operation id, so there is nothing to ask.
  if (!entry.attempted) return entry
  const operation = await run.session.get(operationPath(entry)).catch(error => {
    if (!hasCode(error, 'CLOUD_OPERATION_NOT_FOUND')) throw error
  })
  // The service doesn't know the operation, so the entry can be sent as it stands, under the same
  // id.
  if (!operation) return entry
  const subject = subjectOf(operation, entry)
  if (isActive(subject)) return adoptFinished(run, entry, subject, parentId)
  if (!isVoid(subject)) return adoptPending(run, entry, operation)
  const withoutLayout = { partSize: undefined, protocol: undefined }
  // A void operation can't be continued. The entry gets a new id and loses its part size, which
  // adoptOlderUpload takes as the sign that an older upload had expired.
  return run.task.save(entry.seq, { ...withoutUpload, ...withoutLayout, operationId: newId(), sent: 0 })
}

/** What earlier runs have finished may since have been moved, renamed or deleted. */
export async function verifyCompleted(run: RunContext): Promise<void> {
  for await (const page of run.task.pages({ phases: ['completed'] })) {
    await forEachConcurrently(page, verifiedAtOnce, entry =>
      verify(run, entry).catch(error => {
        // Nothing is known of the entry then. The run ends as paused, and the next one looks again.
        if (isTransientConnection(error)) throw error
        return failEntry(run, entry, error)
      }),
    )
  }
}

async function verify(run: RunContext, entry: CloudTransferEntry): Promise<void> {
  // A merged folder's node is the one that was already in the drive, so it is looked up as a node
  // and not by the entry's operation.
  const wasMerged = entry.kind === 'folder' && entry.nodeId !== undefined && entry.existingId === entry.nodeId
  const subject = subjectOf(
    await run.session.get(wasMerged ? `/v1/drive/nodes/${entry.nodeId}` : operationPath(entry)),
    entry,
  )
  // For a new version only the version id counts, so the file may have been moved or renamed
  // since. Anything else must keep its node, name and folder.
  const isInPlace = entry.versionNodeId
    ? subject.id === entry.versionId
    : subject.id === entry.nodeId && subject.name === entry.name && subject.parent_id === knownParentId(run, entry)
  if (!isActive(subject) || !isInPlace) throw stale('已保存的云盘项目发生变化，请核对后处理。')
}

async function adoptFinished(run: RunContext, entry: CloudTransferEntry, subject: Answer, parentId: string | null) {
  if (entry.kind === 'file') {
    const path = entrySourcePath(run.record.roots, entry)
    // Hashes the source only if no earlier run has stored its digest.
    const digest = entry.digest ?? (await hashUploadSource(path, entry, run.session.check)).digest
    // The operation may have finished with other bytes than the source has now. Completing the
    // entry then would pass off old content as the current file.
    if (subject.content_md5 !== digest || subject.size_bytes !== entry.size) {
      throw fileChanged('旧操作内容与当前源文件不同。')
    }
  }
  const isInPlace = subject.parent_id === parentId && subject.name === entry.name && subject.kind === entry.kind
  // A new version is exempt, since it goes to its file wherever that lies.
  if (!entry.versionNodeId && !isInPlace) throw stale('已保存内容的位置、名称或状态发生变化，请核对。')
  return completeEntry(run, entry, subject)
}

/** The bytes may all be there, with only the completion missing. */
async function adoptPending(run: RunContext, known: CloudTransferEntry, operation: Answer) {
  const subject = subjectOf(operation, known)
  const ids = idsOf(subject, known)
  const { part_size: partSize, protocol_version: protocol } = operation
  // The service's layout replaces the entry's own, as its parts were cut that way. A valid part
  // size without a valid protocol version clears the stored protocol, while an invalid part size
  // leaves both fields alone.
  const entry = run.task.save(known.seq, {
    ...ids,
    ...(isIntegerBetween(partSize, 1) && { partSize, protocol: isIntegerBetween(protocol, 1) ? protocol : undefined }),
    ...(matches(subject.content_md5, /\S/) && { digest: subject.content_md5 }),
  })
  // A pending folder has no bytes to complete; it is asked for again under the same operation id.
  if (entry.kind !== 'file') return entry
  // Outside the `try`, so a failed renewal always reaches the caller.
  await run.session.post(pendingUploadPath(ids, 'renew'))
  try {
    const receipt = subjectOf(await run.session.post(completionPath(ids, entry)), entry)
    return isActive(receipt) ? completeEntry(run, entry, receipt) : entry
  } catch (error) {
    // These codes mean that content is still missing, so the entry goes back to be sent. Other
    // failures are the caller's to record.
    if (hasCode(error, 'CLOUD_PARTS_INCOMPLETE', 'CLOUD_UPLOAD_NOT_READY', 'CLOUD_OBJECT_NOT_READY')) return entry
    throw error
  }
}
