import { fieldsOf } from '../../../../lib/pure/records.ts'
import type { ReadBrowserAccess } from '../tool-ports.ts'

/** Fails while the browser tools are switched off. The check that it returns also fails if they were off meanwhile. */
export async function openBrowserAccessGate(
  access: ReadBrowserAccess | undefined,
  owner: string,
  tool: string,
  args: unknown,
): Promise<() => Promise<void>> {
  if (!access || (tool === 'workspace_show' && fieldsOf(args).view !== 'web')) return async () => {}
  const opened = await access(owner)
  if (!opened.enabled) throw new Error('BROWSER_TOOLS_DISABLED')
  return async () => {
    const { enabled, epoch } = await access(owner)
    if (!enabled || epoch !== opened.epoch) throw new Error('BROWSER_TOOLS_DISABLED')
  }
}
