/*
 * Decides which browser calls run without asking: under `full_control`, `browser_open` with any
 * record as arguments, and the listed actions of three tools. An unknown tool gets an empty list
 * and so a refusal.
 */
import type { ExecutionPermission } from '../../../../common/settings/index.ts'
import { isRecord } from '../../../../lib/pure/records.ts'

const approvedActions = new Map<string, unknown[]>([
  ['browser_tabs', ['close']],
  ['browser_act', ['click', 'fill', 'select', 'press_key', 'scroll', 'hover', 'drag', 'back', 'forward', 'reload']],
  ['browser_files', ['upload', 'export_pdf']],
])

export function isAutoApprovedBrowserAction(permission: ExecutionPermission, tool: string, args: unknown): boolean {
  if (permission !== 'full_control' || !isRecord(args)) return false
  return tool === 'browser_open' || (approvedActions.get(tool) ?? []).includes(args.action)
}
