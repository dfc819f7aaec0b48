import type { BridgeResult } from '../common/bridge/index.ts'
import { ViewReader } from '../common/workbench/view-changes.ts'
import { newId } from '../lib/pure/clock.ts'
import type { PageLink } from '../lib/pure/wire/page-link.ts'

/** Gives the page whole views, although only their changes cross the bridge. */
export function createWorkbench(link: PageLink) {
  let current: ViewReader | undefined

  return async function workbench(request: object): Promise<BridgeResult<unknown>> {
    current ??= new ViewReader(newId())
    const reader = current
    const result = (await link.invoke('vrd:workbench', { ...request, readerId: reader.id })) as BridgeResult<unknown>
    if (!result.ok) return result
    const value = reader.unpack(result.value)
    if (value !== undefined) return { ok: true, value }
    // The request has been carried out, so only the view is asked for again.
    if (current === reader) current = undefined
    return workbench({ kind: 'snapshot' })
  }
}
