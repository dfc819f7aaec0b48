import type { RecoveryRecord } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { documentToDraft, pauseQueue, pauseReasons } from '../../../common/workbench/index.ts'
import { attachRecovery } from '../../agent/index.ts'
import { dispatch } from './dispatch.ts'
import type { QueueHost, SendingConnection } from './queue-host.ts'
import { keepForHistory, returnToQueue } from './sent-message.ts'
import { SessionFence } from './session-fence.ts'
import { composerOf } from './session-records.ts'

/** For a connection that has just been opened and entered among the host's. */
export async function startRecovery(host: QueueHost, openedAs: string, connection: SendingConnection): Promise<void> {
  const { data } = host
  const fence = new SessionFence(host)
  const sessionId = () => connection.state.threadId ?? openedAs
  const composer = () => composerOf(data, sessionId())

  async function save(record: RecoveryRecord): Promise<void> {
    if (!fence.holds) return
    data.taskRecoveries = { ...data.taskRecoveries, [sessionId()]: record }
    connection.state.recovery = record
    if (record.phase === 'failed') pauseQueue(composer(), pauseReasons.recoveryFailed)
    await host.persist()
    host.events.emit('change')
    // The end of a turn counts only outside a recovery. One that ended meanwhile must still move the queue on.
    if (record.phase === 'recovered' && fence.holds) connection.changed()
  }

  const recovery = attachRecovery({
    connection,
    stored: data.taskRecoveries?.[openedAs],
    clock: host.clock,
    newId: host.newId,
    isCurrent: () => fence.holds && host.runtimes.get(sessionId()) === connection,
    composer,
    save,
    persist: () => host.persist(),
    serial: work => host.queue.run(work),
    retry: item => dispatch(host, sessionId(), item),
    onRejected: item => returnToQueue(connection, item),
    onAccepted: ({ document }) => keepForHistory(data, sessionId(), documentToDraft(document).attachments),
    onError: error => host.events.emit('diagnostic', error),
  })
  host.recoveries.set(connection, recovery)
  await recovery.restore()
}

/** The user's own attempt. It resumes the turn only when the old execution is known to have stopped. */
export async function reconnectTask(host: QueueHost, sessionId: string): Promise<void> {
  const connection = await host.getRuntime(sessionId)
  const coordinator = host.recoveries.get(connection)?.coordinator
  if (!coordinator) throw new DesktopError('RECOVERY_UNAVAILABLE', '恢复服务暂不可用。')
  const { threadId, turnId, recovery } = connection.state
  const resumeExecution = recovery?.stopConfirmed === true
  await coordinator.begin({
    threadId: threadId ?? '',
    turnId: recovery?.turnId ?? turnId,
    manual: true,
    resumeExecution,
    // Where no turn goes on, none will end and move the queue on, so it must show that it waits.
    queuePause: resumeExecution ? null : composerOf(host.data, sessionId).paused,
  })
}
