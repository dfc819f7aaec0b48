import { DesktopError } from '../../../common/errors/index.ts'
import type { DynamicToolResult } from '../../../common/runtime/index.ts'
import { firstText, maxResultLength, toolResult } from './tool-result.ts'

/** The work is done even if its result is too long to be told, so that is no failure. */
export function boundedSuccess(payload: unknown, tooLargeMessage: string): DynamicToolResult {
  const result = toolResult(true, payload)
  const fits = (firstText(result) ?? '').length <= maxResultLength
  return fits ? result : toolResult(true, { code: 'RESULT_TOO_LARGE', message: tooLargeMessage })
}

export function adapterFailure(failure: unknown, fallbackCode: string, fallbackMessage: string): DynamicToolResult {
  const code = failure instanceof DesktopError ? failure.code : fallbackCode
  return toolResult(false, { code, message: (failure instanceof Error && failure.message) || fallbackMessage })
}
