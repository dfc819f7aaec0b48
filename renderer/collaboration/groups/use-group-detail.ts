import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ResearchGroupDetail } from '../../../common/collaboration/index.ts'
import { keepUnchanged } from '../../base/index.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { isAccessLost } from '../service/failures.ts'
import { type Poller, startCollaborationPoller } from '../sync/poller.ts'

const pollEveryMs = 30_000

/** A group's members. `known` keeps them, so that a group that is opened again has its names at once. */
export function useGroupDetail(
  id: string,
  visible: boolean,
  known: Map<string, ResearchGroupDetail>,
  onFailure: (failure: unknown) => void,
) {
  const [state, setState] = useState<{ detail?: ResearchGroupDetail; failure?: unknown }>({ detail: known.get(id) })
  const poller = useRef<Poller>(undefined)
  const tellFailure = useEffectEvent(onFailure)

  useEffect(() => {
    if (!visible) return
    async function poll(signal: AbortSignal): Promise<void> {
      try {
        const detail = keepUnchanged(known.get(id), await CollaborationApi.researchGroup(id, signal))
        known.set(id, detail)
        setState(before => (before.detail === detail && !before.failure ? before : { detail }))
      } catch (failure) {
        if (signal.aborted) return
        if (isAccessLost(failure)) known.delete(id)
        setState({ detail: known.get(id), failure })
        tellFailure(failure)
        throw failure
      }
    }
    poller.current = startCollaborationPoller(poll, pollEveryMs, { scope: { kind: 'group', id } })
    return poller.current
  }, [id, visible, known])

  return { ...state, refresh: () => poller.current?.refresh() }
}
