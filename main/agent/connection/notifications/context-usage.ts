/*
 * Works out how full the model's context window is from the last reported token total, or gives
 * nothing when either number is unusable.
 */
import type { ContextUsage } from '../../../../common/conversation/index.ts'
import { fieldsOf, isIntegerBetween } from '../../../../lib/pure/records.ts'

export function contextUsageOf(tokenUsage: unknown): ContextUsage | undefined {
  const { last, modelContextWindow: window } = fieldsOf(tokenUsage)
  const used = fieldsOf(last).totalTokens
  if (!isIntegerBetween(used, 0) || !isIntegerBetween(window, 1)) return undefined
  // 50 of 200 gives 25, and 300 of 200 is held at 100.
  return { used, window, percent: Math.min(100, Math.round((used / window) * 100)) }
}
