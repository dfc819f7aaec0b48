/*
 * Takes a task through one pass: open a session, scan if that has not been done, check the space,
 * make the folders, send the files, and set the final phase. Each step gets the same run context
 * and leaves its results in the task's store, so a later pass can go on from there. An error that
 * escapes a step ends the pass and pauses the task, while trouble with single entries only shows
 * in the count of failures. The order matters, because folders are made only after the space check
 * has passed.
 */
import type { CloudTaskPhase } from '../../../../common/drive/index.ts'
import { toDesktopError } from '../../../../common/errors/index.ts'
import { textOf } from '../../../../lib/pure/records.ts'
import type { DriveSession } from '../drive-session.ts'
import type { CloudTransferTask } from '../tasks/task-records.ts'
import type { TransferTask } from '../tasks/transfer-task.ts'
import { readCapabilities } from '../upload/capabilities.ts'
import { FilePass } from './file-pass.ts'
import { createFolders } from './folder-pass.ts'
import { preflight } from './preflight.ts'
import { verifyCompleted } from './reconcile.ts'
import type { RunContext, RunDependencies } from './run-context.ts'
import { Scan } from './scan.ts'

export interface BatchMetric {
  files: number
  bytes: number
  durationMs: number
  result: CloudTaskPhase
  resumed: boolean
  resumeCount: number
  errors: Record<string, number>
}

interface RunTaskDependencies extends RunDependencies {
  openSession(): Promise<DriveSession>
}

export const pausedMessage = '传输已暂停，可以继续。'

/** One pass over a task. What went wrong is in the task's phase and message; only an unreadable database is thrown. */
export async function runTask(
  task: TransferTask,
  dependencies: RunTaskDependencies,
  signal: AbortSignal,
): Promise<BatchMetric> {
  const startedAt = performance.now()
  const record = task.read()
  // Only passes that find the scan finished count as resumed: the first gives 0 + 0, the next 0 +
  // 1, the one after 1 + 1. A pass that was stopped during the scan adds nothing.
  const resumeCount = (record.resumeCount ?? 0) + Number(record.scanned)
  try {
    if (record.scanned) task.patch({ resumeCount })
    const session = await dependencies.openSession()
    await runSteps({ ...dependencies, task, record, session, capabilities: await readCapabilities(session) })
  } catch (error) {
    // After an abort, the error is merely a result of the stop, so its own text would mislead the
    // user.
    const message = signal.aborted ? pausedMessage : toDesktopError(error).message
    // The phase is read afresh because a cancel may have come during the pass, and a pause must
    // not undo it.
    if (task.read().phase !== 'cancelled') task.pause(message)
  }
  const { files, bytes, phase: result } = task.store.summary(task.read())
  const durationMs = Math.round(performance.now() - startedAt)
  const errors = task.store.failureCounts(task.id)
  return { files, bytes, durationMs, result, resumed: record.scanned, resumeCount, errors }
}

async function runSteps(run: RunContext): Promise<void> {
  const { task, record, session } = run
  // A run that was stopped in the meantime must not write over "paused" or "cancelled".
  const advance = (patch: Partial<CloudTransferTask>) => {
    session.check()
    task.patch(patch)
  }
  advance({ destinationName: await readDestinationName(run) })
  if (!record.scanned) await new Scan(run).run()
  advance({ scanned: true, phase: 'preflight' })
  if (record.scanned) await verifyCompleted(run)
  await preflight(run)
  advance({ phase: 'transferring', message: undefined })
  await createFolders(run)
  const files = new FilePass(run)
  await files.run()
  advance(outcomeOf(files.ranOutOfSpace, task.store.summary(record).failed))
}

async function readDestinationName({ record: { parentId }, session }: RunContext): Promise<string | undefined> {
  // The top of the drive has no node that could be asked for its name.
  if (parentId === null) return '我的云盘'
  const { name } = await session.get(`/v1/drive/nodes/${parentId}`)
  return textOf(name)
}

function outcomeOf(ranOutOfSpace: boolean, failedCount: number): Pick<CloudTransferTask, 'phase' | 'message'> {
  // Tested first, since files that were not admitted also count as failed and would otherwise make
  // the task partial.
  if (ranOutOfSpace) return { phase: 'paused', message: '可用空间发生变化，尚未获准的文件已暂停。' }
  if (failedCount > 0) return { phase: 'partial', message: '部分项目未完成，请查看原因并处理。' }
  return { phase: 'completed', message: undefined }
}
