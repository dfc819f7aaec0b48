/*
 * Builds the JSON envelope of browser results and checks it before it goes out. A success or
 * failure is first made without a version; wrapBrowserToolResult then parses the first content
 * item, checks it and stamps the schema on it.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import type { DynamicToolResult } from '../../../../common/runtime/index.ts'
import { fieldsOf, isRecord, parseJson } from '../../../../lib/pure/records.ts'
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import { firstText, toolResult } from '../tool-result.ts'
import { BrowserInputError } from './argument-checks.ts'
import { isBrowserToolName } from './browser-tool-schemas.ts'

export function dynamicToolSuccess(operation: string, data: object): DynamicToolResult {
  return toolResult(true, { ok: true, operation, data })
}

export function browserToolFailure(operation: string, failure: unknown): DynamicToolResult {
  return toolResult(false, { ok: false, operation, error: describeFailure(failure) })
}

/** Stamps the contract's version on a result. One that breaks the contract never reaches the model. */
export function wrapBrowserToolResult(result: DynamicToolResult, tool: string): DynamicToolResult {
  const payload = fieldsOf(parseJson(firstText(result) ?? ''))
  // The envelope has to agree with its carrier: ok=true inside a result with success=false is
  // replaced by RESULT_CONTRACT_INVALID, and so is an envelope that names another tool.
  const isSound = meetsContract(payload) && payload.ok === result.success && payload.operation === tool
  if (!isSound) return stamp(false, { ok: false, operation: tool, error: { code: 'RESULT_CONTRACT_INVALID' } })
  const { success, contentItems } = stamp(result.success, payload)
  // stamp rebuilds just the JSON item, so the items after it, such as images, are added back here.
  return { success, contentItems: [...contentItems, ...result.contentItems.slice(1)] }
}

function stamp(success: boolean, payload: object): DynamicToolResult {
  // The schema comes last so that it overrides one already in the payload.
  return toolResult(success, { ...payload, schema: 'dynamic-tool-result/v1' })
}

function meetsContract({ ok, operation, data, error }: Record<string, unknown>): boolean {
  if (typeof ok !== 'boolean' || !isBrowserToolName(operation)) return false
  return ok ? isRecord(data) : typeof fieldsOf(error).code === 'string'
}

/** Most failures of the browser are thrown with their code as the message. */
function describeFailure(failure: unknown): { code: string; message?: string; details?: object } {
  if (failure instanceof DesktopError) return { code: failure.code, message: failure.message }
  if (failure instanceof BrowserInputError) return { code: failure.message, details: failure.details }
  const message = messageOf(failure)
  // A message shaped like a code becomes the code: CANCELLED gives { code: 'CANCELLED' }, while
  // 'Tab is gone' gives BROWSER_TOOL_FAILED and keeps its text as the message.
  return /^[A-Z0-9_]{1,80}$/.test(message) ? { code: message } : { code: 'BROWSER_TOOL_FAILED', message }
}
