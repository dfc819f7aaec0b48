/*
 * Shows the current plan and the file changes of the running turn as two popovers, each left out
 * when there is nothing for it. Both are derived from the workbench's view, so they change with
 * it.
 */
import { useMemo } from 'react'
import { groupTurns, isActiveStatus } from '../../../common/conversation/index.ts'
import { useStore } from '../../base/index.ts'
import {
  CurrentPlanPopover,
  currentPlanOf,
  LiveChangesPopover,
  mergeSubAgentFileChanges,
} from '../../timeline/index.ts'
import { selectProjectRoot } from '../workbench/selectors.ts'
import type { WorkbenchStore } from '../workbench/workbench-store.ts'

/** The running turn's plan and changes, which stay in sight above the composer. */
export function TurnProgress({ workbench }: { workbench: WorkbenchStore }) {
  const state = useStore(workbench, ({ view }) => view?.state)
  const summary = useStore(workbench, ({ view }) => view?.agentTree?.summary)
  const projectRoot = useStore(workbench, selectProjectRoot)
  // Without a state or an active status the list is empty and `turn` is undefined. Otherwise the
  // one group with the running turn's id is taken, and the file changes of sub-agents are merged
  // into it from the summary.
  const [turn] = useMemo(() => {
    const running =
      state && isActiveStatus(state.status) ? groupTurns(state).filter(({ id }) => id === state.turnId) : []
    return mergeSubAgentFileChanges(running, summary)
  }, [state, summary])
  const plan = state && currentPlanOf(state)

  return (
    <fieldset className="vrd-interaction-entries" aria-label="本轮进展">
      {plan && <CurrentPlanPopover value={plan} />}
      {turn && <LiveChangesPopover turn={turn} projectRoot={projectRoot} />}
    </fieldset>
  )
}
