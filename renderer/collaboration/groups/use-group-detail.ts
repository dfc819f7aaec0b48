/*
 * Supplies a group's members to a view and refreshes them by polling while the view is visible.
 * Results go into the caller's `known` map as well as into local state, so the map outlives a view
 * that is closed. The poller and the returned `reload` share one path for loading, but only the
 * poller turns a failure into state and reports it; a caller of `reload` gets the rejection
 * itself.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { ResearchGroupDetail } from '../../../common/collaboration/index.ts'
import { keepUnchanged, useStableCallback } from '../../base/index.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { isAccessLost } from '../service/failures.ts'
import { startCollaborationPoller } from '../sync/poller.ts'

const pollEveryMs = 30_000

/** A group's members. `known` keeps them, so that a group that is opened again has its names at once. */
export function useGroupDetail(
  id: string,
  visible: boolean,
  known: Map<string, ResearchGroupDetail>,
  onFailure: (failure: unknown) => void,
) {
  const [state, setState] = useState<{ detail?: ResearchGroupDetail; failure?: unknown }>({ detail: known.get(id) })
  // Lets the effect call the latest `onFailure` without restarting the poller whenever the caller
  // passes a new function.
  const tellFailure = useEffectEvent(onFailure)
  const reload = useStableCallback(async (signal?: AbortSignal) => {
    // An answer equal to the known one yields the known object again, which the comparison by
    // identity below depends on.
    const detail = keepUnchanged(known.get(id), await CollaborationApi.researchGroup(id, signal))
    known.set(id, detail)
    // Returning the same state avoids a redraw. After a failure a new state is made even for the
    // same detail, so that the failure is cleared.
    setState(before => (before.detail === detail && !before.failure ? before : { detail }))
  })

  useEffect(() => {
    if (!visible) return
    async function poll(signal: AbortSignal): Promise<void> {
      try {
        await reload(signal)
      } catch (failure) {
        // The poll was stopped, so its rejection is neither shown nor reported.
        if (signal.aborted) return
        // Once access is lost, the members kept from earlier must not be shown any more. After
        // other failures they stay beside the failure.
        if (isAccessLost(failure)) known.delete(id)
        setState({ detail: known.get(id), failure })
        tellFailure(failure)
        // Passed on so that the poller learns that this round failed.
        throw failure
      }
    }
    return startCollaborationPoller(poll, pollEveryMs, { scope: { kind: 'group', id } })
  }, [id, visible, known, reload])

  return { ...state, reload }
}
