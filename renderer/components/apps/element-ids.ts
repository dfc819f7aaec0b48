import type { AppTabId } from './app-catalog.ts'

/** Ties a tab and its panel to each other. `prefix` belongs to one workspace. */
export function elementIds(prefix: string, id: AppTabId): { tab: string; panel: string } {
  return { tab: `${prefix}-tab-${id}`, panel: `${prefix}-panel-${id}` }
}
