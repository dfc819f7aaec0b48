/*
 * Ties a connection and its session to a recovery coordinator. The connection's event and
 * restore() both lead to begin, which passes on the thread, the turn and the current queue pause.
 * The coordinator then calls back for its attempts, saves and stops.
 */
import { isRecovering, type RecoveryRecord } from '../../../common/conversation/index.ts'
import { rpcErrorCodes } from '../../../common/runtime/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { RuntimeRpcError } from '../runtime-errors.ts'
import type { RecoverableConnection, RecoverableSession } from './recoverable-task.ts'
import { RecoveryAttempt } from './recovery-attempt.ts'
import { RecoveryCoordinator } from './recovery-coordinator.ts'
import type { AttemptResult } from './recovery-rules.ts'

export interface RecoveryDependencies extends RecoverableSession {
  connection: RecoverableConnection
  stored: RecoveryRecord | undefined
  clock: Clock
  newId(): string
  save(record: RecoveryRecord): Promise<void>
  /** Runs the work between the other operations that change sessions, never beside one. */
  serial<T>(work: () => Promise<T>): Promise<T>
  onError(error: unknown): void
}

export interface AttachedRecovery {
  coordinator: RecoveryCoordinator
  /** Takes up what a restart has left in doubt. */
  restore(): Promise<void>
}

export function attachRecovery(dependencies: RecoveryDependencies): AttachedRecovery {
  const { connection, stored, clock, newId, isCurrent, composer, onError } = dependencies
  const coordinator = new RecoveryCoordinator({
    stored,
    clock,
    newId,
    onError,
    save,
    // The wait for serial counts towards the coordinator's time limit for the attempt. If that
    // runs out first, the attempt still starts later, but its first check throws.
    attempt: (record, signal) =>
      dependencies
        .serial(() => new RecoveryAttempt({ connection, session: dependencies, record, signal }).run())
        .catch(refuseOldRuntime),
    stop,
    unsettledModelRequests: () => connection.recoveryModelRequests,
  })

  // setImmediate lets the coordinator finish publishing before the next begin.
  async function save(record: RecoveryRecord): Promise<void> {
    await dependencies.save(record)
    // A stream that was parked during the attempt asked in vain, as a recovery was in progress.
    if (record.phase === 'recovered' && connection.recoveringModelStreams > 0) setImmediate(onRecoveryNeeded)
  }

  // allSettled keeps a failed fence from skipping connection.stop; the result is then false, so
  // the stop counts as unconfirmed.
  async function stop(): Promise<boolean> {
    if (!isCurrent()) return false
    const [fence] = await Promise.allSettled([connection.fenceRecovery()])
    await connection.stop(true)
    return fence.status === 'fulfilled'
  }

  function begin(resumeExecution: boolean): Promise<void> {
    const { threadId, turnId } = connection.state
    const queuePause = composer().paused
    return coordinator.begin({ threadId: threadId ?? '', turnId, manual: false, resumeExecution, queuePause })
  }

  function onRecoveryNeeded(): void {
    if (isCurrent()) begin(true).catch(onError)
  }

  // Without an interrupted recovery, messages in doubt are only checked: resumeExecution is false,
  // so no turn is resumed and nothing is resent.
  async function restore(): Promise<void> {
    if (isRecovering(stored)) await coordinator.restore()
    else if (composer().items.some(({ status }) => status === 'uncertain')) await begin(false)
  }

  connection.state.recovery = stored
  connection.events.on('recovery-needed', onRecoveryNeeded)
  return { coordinator, restore }
}

/**
 * Retrying can't teach a runtime a method it lacks, so this failure is permanent and ends the
 * recovery at once. Other errors are rethrown and lead to another attempt.
 */
function refuseOldRuntime(error: unknown): AttemptResult {
  const isUnknownMethod =
    error instanceof RuntimeRpcError &&
    (error.code === rpcErrorCodes.methodNotFound || error.unsupportedRecoveryProtocol)
  if (!isUnknownMethod) throw error
  return { confirmed: false, permanent: true, reason: '当前运行时不支持安全恢复，请更新后重试。' }
}
