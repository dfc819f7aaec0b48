/*
 * Unpacks task overviews that arrive in replies and in pushes. Both ways share one `ViewReader`,
 * whose id goes with each request. When it cannot unpack a value, a reader with a new id takes its
 * place and the state is read again. Replies go to the caller alone, pushes to the listeners.
 */
import type { BridgeResult } from '../common/bridge/index.ts'
import type { BrowserTaskControlRequest, TaskOverview } from '../common/workbench/index.ts'
import { ViewReader } from '../common/workbench/view-changes.ts'
import { newId } from '../lib/pure/clock.ts'
import { Emitter } from '../lib/pure/emitter.ts'
import type { PageLink } from '../lib/pure/wire/page-link.ts'

/** Gives the page whole overviews of the tasks, although only their changes cross the bridge. */
export function createTaskStatus(link: PageLink) {
  const overviews = new Emitter<{ change: [TaskOverview] }>()
  let current = new ViewReader(newId())

  async function browserTaskControl(request: BrowserTaskControlRequest): Promise<BridgeResult<TaskOverview>> {
    // Kept for the whole call, because `current` may be replaced before the reply to this id
    // arrives.
    const reader = current
    const payload = { ...request, readerId: reader.id }
    const result = (await link.invoke('vrd:browser-task-control', payload)) as BridgeResult<TaskOverview>
    if (!result.ok) return result
    const value = reader.unpack(result.value) as TaskOverview | undefined
    return value ? { ok: true, value } : readAnew(reader)
  }

  /** The request has been carried out, so only the overview is asked for again. */
  function readAnew(failed: ViewReader): Promise<BridgeResult<TaskOverview>> {
    // A reply and a push can both fail on one reader. Only the first replaces it, so the second
    // does not discard the new one.
    if (current === failed) current = new ViewReader(newId())
    return browserTaskControl({ kind: 'state' })
  }

  link.on('vrd:task-status', async packed => {
    const reader = current
    const overview = reader.unpack(packed) as TaskOverview | undefined
    // If reading anew fails or is refused, the listeners hear nothing of this push.
    const result = overview ? { ok: true as const, value: overview } : await readAnew(reader).catch(() => undefined)
    if (result?.ok) overviews.emit('change', result.value)
  })

  return {
    browserTaskControl,
    onTaskStatus: (listener: (overview: TaskOverview) => void) => overviews.on('change', listener),
  }
}
