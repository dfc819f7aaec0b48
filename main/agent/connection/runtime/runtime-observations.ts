/*
 * Turns the events of a runtime client into diagnostic records, and a runtime lost during a turn
 * into a failed state. Both ways share the same mapping of error codes and the same conversation
 * ids. Observing only records, while reporting a loss also changes the state, shows an error and
 * asks for recovery.
 */
import type { ObservationEvent } from '../../../../common/observation.ts'
import { recordObservation } from '../../../core/index.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import type { ConnectionContext } from '../context.ts'

/**
 * Without a code the outcome is a success; any non-empty code makes it an error that carries the
 * code.
 */
export function outcomeOf(errorCode: string | undefined): Partial<ObservationEvent> {
  return errorCode ? { result: 'failed', level: 'error', error_code: errorCode } : { result: 'success', level: 'info' }
}

function conversationAttributes({ state }: ConnectionContext) {
  return { conversation_id: state.threadId ?? undefined, turn_id: state.turnId ?? undefined }
}

/** Tells the diagnostics how a runtime's requests and its process ended. */
export function observeRuntime(context: ConnectionContext, client: RuntimeClient): void {
  const { owner } = context
  // The conversation ids are read when an event arrives, not when the listener is added, so they
  // name the thread and turn of that moment. Attributes of the event itself win over the common
  // ones.
  const record = (event: ObservationEvent) => {
    const attributes = { module: 'runtime', ...conversationAttributes(context), ...event.attributes }
    recordObservation({ ...event, process: 'runtime', attributes }, owner)
  }
  // Whether the exit was expected decides the outcome, not the exit code: an expected exit with
  // code 1 is still a success.
  client.events.on('process-exit', ({ exitCode, expected }) =>
    record({
      event_name: 'runtime.exit',
      ...outcomeOf(expected ? undefined : 'RUNTIME_PROCESS_EXITED'),
      attributes: { stage: 'exit', expected, exit_code: exitCode ?? undefined },
    }),
  )
  client.events.on('transport-result', ({ method, code, durationMs }) =>
    record({
      event_name: 'runtime.rpc.result',
      ...outcomeOf(code === 'OK' ? undefined : code),
      duration_ms: durationMs,
      // A slash is for endpoints only, and would keep the name from travelling.
      attributes: { stage: 'execute', method: method.replaceAll('/', '.'), reason_code: code },
    }),
  )
}

/** The runtime went away in the middle of a turn. */
export function reportLostRuntime(context: ConnectionContext): void {
  const { state, events, errors, owner } = context
  const { turnId } = state
  const code = 'RUNTIME_DISCONNECTED'
  const place = { module: 'runtime', stage: 'exit' }
  const attributes = { ...place, ...conversationAttributes(context) }
  recordObservation({ event_name: 'agent.turn.result', ...outcomeOf(code), attributes }, owner)
  // The state is failed and the error set before listeners hear of the disconnection, and recovery
  // is asked for last.
  state.status = 'failed'
  errors.show(state, { message: '连接暂时中断，消息和执行记录已保留。', code, ...place, turnId })
  events.emit('execution-status', { kind: 'disconnected' })
  context.askForRecovery()
}
