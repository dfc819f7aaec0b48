/*
 * Makes a task's open folders in the drive one at a time, so that each finds its parent's node
 * already recorded. A folder that fails keeps its failure, and those inside it are marked as
 * waiting.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import { type CloudTransferEntry, entrySourcePath, openPhases } from '../tasks/task-records.ts'
import { isActive } from '../upload/upload-protocol.ts'
import { checkUploadSource } from '../upload/upload-source.ts'
import { failEntry } from './entry-failure.ts'
import { completeEntry, reconcile } from './reconcile.ts'
import { parentOrWait, type RunContext } from './run-context.ts'

/** A folder comes before all that it holds, so one pass in order makes the whole tree. */
export async function createFolders(run: RunContext): Promise<void> {
  for await (const folder of run.task.entries({ kind: 'folder', phases: openPhases })) {
    run.session.check()
    const parentId = parentOrWait(run, folder)
    if (parentId !== undefined) await createFolder(run, folder, parentId).catch(error => failEntry(run, folder, error))
  }
}

async function createFolder(run: RunContext, folder: CloudTransferEntry, parentId: string | null): Promise<void> {
  await checkUploadSource(entrySourcePath(run.record.roots, folder), folder)
  // Name and operation id come from the reconciled entry, as a void operation has been replaced by
  // a new id.
  const { phase, operationId, name } = await reconcile(run, folder, parentId)
  if (phase === 'completed') return
  // Saved before the request, so that a lost reply is looked up and not taken for a fresh start.
  run.task.save(folder.seq, { attempted: true })
  const node = await run.session.post('/v1/drive/folders', { operation_id: operationId, parent_id: parentId, name })
  // The receipt must describe the very folder that was asked for, because its id becomes the
  // parent of what lies inside.
  if (node.kind !== 'folder' || !isActive(node) || node.name !== name || node.parent_id !== parentId) {
    throw new DesktopError('CLOUD_RECEIPT_INVALID', '文件夹回执无效。')
  }
  completeEntry(run, folder, node)
}
