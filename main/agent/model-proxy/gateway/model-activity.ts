/*
 * Classifies a stream's silence by two clocks, the time since the last progress and the time since
 * the start.
 */
import type { ModelActivity } from '../../../../common/conversation/index.ts'

const silenceMs = 20_000
const longRunningMs = 120_000

const itemTypes: unknown[] = ['response.output_item.added', 'response.output_item.done']
const deltaTypes: unknown[] = [
  'response.output_text.delta',
  'response.reasoning_text.delta',
  'response.reasoning_summary_text.delta',
  'response.function_call_arguments.delta',
  'response.custom_tool_call_input.delta',
]

/**
 * Empty deltas don't count as progress.
 */
export function isProgressEvent({ type, delta }: Record<string, unknown>): boolean {
  return itemTypes.includes(type) || (deltaTypes.includes(type) && typeof delta === 'string' && delta !== '')
}

export function modelActivityState(started: number, lastProgress: number, now: number): ModelActivity | undefined {
  // Started at 0 with progress at 105,000, a stream is undefined at 124,999 and 'long_running' at
  // 125,000.
  if (now - lastProgress < silenceMs) return undefined
  return now - started >= longRunningMs ? 'long_running' : 'waiting'
}
