/*
 * Reports the outcome of finished tool calls and turns twice: as an observation for the
 * diagnostics and as a telemetry event. Both functions first reduce the result to a code, which is
 * undefined unless something failed, and derive the other fields from it. The ids of the turn and
 * the call serve as keys, so the same outcome reported again carries the same key.
 */
import type { FinalStatus } from '../../../../common/conversation/index.ts'
import type { ItemType, RuntimeItem } from '../../../../common/runtime/index.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { deterministicEventId, recordObservation } from '../../../core/index.ts'
import type { ConnectionContext } from '../context.ts'
import { outcomeOf } from '../runtime/runtime-observations.ts'
import { placeOf, type ReadTurnError } from './turn-error.ts'

// What the diagnostics and the telemetry hear of finished turns and tool calls: codes and ids, never a text.

interface TurnIds {
  conversation_id: string
  turn_id: string
}

const toolTypes: Partial<Record<ItemType, string>> = {
  commandExecution: 'shell',
  fileChange: 'file_edit',
  mcpToolCall: 'mcp',
  dynamicToolCall: 'dynamic',
  webSearch: 'web_search',
  imageView: 'image_view',
}

export function reportToolCall({ owner, events }: ConnectionContext, ids: TurnIds, item: RuntimeItem): void {
  const tool_type = toolTypes[item.type]
  // Items outside the table, such as agent messages and reasoning, are not tool calls to be
  // counted.
  if (!tool_type) return
  const { success, exitCode } = fieldsOf(item)
  const exit_code = typeof exitCode === 'number' ? exitCode : undefined
  // One sign of failure is enough. Exit code 0 and a missing code are both falsy and so don't
  // count, while exit code 2 does.
  const error_code = success === false || item.status === 'failed' || exit_code ? 'TOOL_FAILED' : undefined
  const name = error_code ? 'tool_failed' : 'tool_completed'
  const key = `${ids.turn_id}:${item.id}`
  recordObservation(
    {
      event_name: 'tool.call.result',
      event_id: deterministicEventId(owner, name, key),
      process: 'runtime',
      ...outcomeOf(error_code),
      attributes: { module: 'tool', stage: 'complete', ...ids, tool_type, tool_call_id: item.id, exit_code },
    },
    owner,
  )
  events.emit('telemetry', { name, ...ids, tool_type, error_code }, key)
}

export function reportTurn(context: ConnectionContext, ids: TurnIds, status: FinalStatus, error?: ReadTurnError): void {
  const { owner, events } = context
  // Only a failed turn has a code; for other statuses a given error doesn't supply one.
  const code = status === 'failed' ? (error?.code ?? 'TURN_FAILED') : undefined
  const gateway = error?.gateway
  const { module } = placeOf({ code: code ?? '' }, 'complete')
  // The gateway's own reason is preferred as the more specific one.
  const attributes = { module, stage: 'complete', ...ids, reason_code: code && (gateway?.reasonCode ?? code) }
  // The order of the spreads matters: `cancelled` must come after `outcomeOf`, which knows only
  // that there was no error code.
  const event = {
    process: 'runtime',
    request_id: gateway?.httpRequestId ?? error?.requestId,
    service_request_id: gateway?.requestId,
    ...outcomeOf(code),
    ...(status === 'interrupted' && { result: 'cancelled' }),
  }
  const event_id = deterministicEventId(owner, `turn_${status}`, ids.turn_id)
  recordObservation({ ...event, event_name: 'agent.turn.result', event_id, attributes }, owner)
  // An image failure is recorded a second time under its own event name, with the stage at which
  // the image failed.
  if (code?.startsWith('IMAGE_')) {
    const { stage } = placeOf({ code, gateway }, imageStageOf(code))
    const imageAttributes = { ...attributes, stage, file_type: 'image', size_bucket: 'unknown' }
    recordObservation({ ...event, event_name: 'image.reference.result', attributes: imageAttributes }, owner)
  }
  // An interrupted turn is observed above but sends no telemetry.
  if (status !== 'interrupted')
    events.emit('telemetry', { name: `turn_${status}`, ...ids, error_code: code }, ids.turn_id)
}

/**
 * `IMAGE_UPLOAD_BUSY` gives `upload`, a code starting with `IMAGE_REF_` gives `bind`, and another
 * such as `IMAGE_FILE_NOT_FOUND` gives `decode`.
 */
function imageStageOf(code: string): string {
  if (code.startsWith('IMAGE_UPLOAD_')) return 'upload'
  return code.startsWith('IMAGE_REF_') ? 'bind' : 'decode'
}
