import type { Clock } from '../../../../lib/pure/clock.ts'
import type { CloudFileCache } from '../../cache/cloud-file-cache.ts'
import type { DriveSession } from '../drive-session.ts'
import type { OlderJournals } from '../older-journals.ts'
import type { CloudTransferEntry, CloudTransferTask } from '../tasks/task-records.ts'
import type { TransferTask } from '../tasks/transfer-task.ts'
import type { DriveTransferCapabilities } from '../upload/capabilities.ts'

export interface RunDependencies {
  cache: Pick<CloudFileCache, 'leaseUploadSource'>
  journals: OlderJournals
  clock: Clock
}

/** What the steps of one run share. */
export interface RunContext extends RunDependencies {
  task: TransferTask
  /** As it was when the run began. Its roots and its destination stay the same throughout. */
  record: CloudTransferTask
  session: DriveSession
  capabilities: DriveTransferCapabilities
}

/** The drive folder of an entry, as far as it is known. Null is the top level. */
export function knownParentId({ task, record }: RunContext, { parent }: CloudTransferEntry): string | null | undefined {
  return parent === null ? record.parentId : task.entry(parent).nodeId
}

/** The drive folder that an entry goes into. While there is none, the entry is marked as waiting for it. */
export function parentOrWait({ task, record }: RunContext, entry: CloudTransferEntry): string | null | undefined {
  if (entry.parent === null) return record.parentId
  const { phase, nodeId } = task.entry(entry.parent)
  if (phase === 'completed' && nodeId) return nodeId
  task.saveProgress(entry.seq, { phase: 'parent-waiting', message: '等待父文件夹完成。' })
  return undefined
}
