/*
 * Opens started cloud session views over a page with scripted service answers. One call makes one
 * page, and by default its service knows a workspace and the idle session `s1`, which is also what
 * `target` points to. Each view gets new stores for drafts and tabs, so whatever a reopened view
 * still shows must have come from the page or the service.
 */
import { onTestFinished } from 'vitest'
import type { RemoteItem } from '../../../common/remote/index.ts'
import { pass } from '../../base/page.fixture.ts'
import type { CloudComputer, CloudSessionTarget } from '../client/index.ts'
import { aCloudPage, aComputer, aWorkspace, computerId } from '../cloud.fixture.ts'
import { CloudDraftsStore } from '../drafts/cloud-drafts-store.ts'
import { CloudSessionStore } from './cloud-session-store.ts'
import type { CloudSessionSnapshot } from './session-refresh.ts'
import { CloudTabStates } from './tab-states.ts'

export const target = { computerId, projectId: 'p1', sessionId: 's1' }

/**
 * `updated_at` must be truthy: SessionRefresh ends its pass without a snapshot otherwise. With no
 * `pending`, the snapshot counts as current.
 */
export const aRead = (snapshot: object) => ({ updated_at: 1, state: 'ready', snapshot })

/** Messages `t:<from>` to `t:<to>`. */
export function messages(from: number, to: number): RemoteItem[] {
  // Both ends are included: `messages(3, 5)` has length 5 - 3 + 1 = 3 and gives `t:3`, `t:4` and
  // `t:5`.
  return Array.from({ length: to - from + 1 }, (_, index) => ({
    id: `t:${from + index}`,
    type: 'agentMessage',
    text: `第 ${from + index} 条`,
    status: 'completed',
  }))
}

interface SessionOptions {
  computer?: Partial<CloudComputer>
  snapshot?: CloudSessionSnapshot
  /**
   * Spread last, so an entry for `GET /sessions/s1` replaces the default read whole, and
   * `snapshot` then has no effect.
   */
  answers?: Record<string, unknown>
  stored?: Record<string, unknown>
  shown?: CloudSessionTarget
}

/** The store of a cloud session's view, started. `reopen` is a window that was closed and opened again. */
export async function aCloudView({ computer, snapshot, answers, stored, shown = target }: SessionOptions = {}) {
  const page = aCloudPage(
    {
      'GET /workspace': aWorkspace({ computer: aComputer(computer) }),
      'GET /sessions/s1': aRead({ session_id: 's1', status: 'idle', ...snapshot }),
      ...answers,
    },
    stored,
  )
  const moves: CloudSessionTarget[] = []
  // Does nothing at first, because `reopen` closes before there is a view.
  let close = () => {}
  // The arrow looks `close` up when the test ends, so the view opened last is stopped. Passing
  // `close` itself would register the empty function.
  onTestFinished(() => close())

  async function reopen() {
    close()
    await pass()
    const view = new CloudSessionStore({
      revision: 1,
      target: shown,
      drafts: new CloudDraftsStore(1),
      tabs: new CloudTabStates(),
      readTicket: () => undefined,
      onTargetChange: next => moves.push(next),
      onCatalog: () => {},
    })
    close = view.start()
    await pass()
    return view
  }
  // `view` stays the first one; a later `reopen` returns its own, while `moves` collects from them
  // all.
  return { ...page, moves, reopen, view: await reopen(), leave: () => close() }
}

export const draftOf = (view: CloudSessionStore) => view.drafts.of(view.state.open.key)
