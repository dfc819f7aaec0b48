import { onlineManager } from '@tanstack/react-query'

/**
 * A machine that never had a network says "offline" although its own services answer. Only losing one counts, which is
 * all that the query cache's manager hears of.
 */
export function isOnline(): boolean {
  return navigator.onLine || onlineManager.isOnline()
}
