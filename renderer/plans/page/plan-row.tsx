/*
 * Draws one plan as a list row or as a calendar tile, both from the same place, time, state and
 * icon. A click only tells the store which plan is selected, and the row learns from that
 * selection whether it is the current one.
 */
import { User } from 'lucide-react'
import { memo } from 'react'
import { type CloudPlan, isPlanRunActive, planExecutionLabel, planTimeLabel } from '../../../common/plans/index.ts'
import { useStore } from '../../base/index.ts'
import { Icon, RowButton } from '../../ui/index.ts'
import { PlanState } from '../parts/plan-state.tsx'
import type { PlansStore } from '../store/plans-store.ts'

export interface PlanRowProps {
  page: PlansStore
  plan: CloudPlan
  /** A tile fits a column of the calendar. */
  shape: 'row' | 'tile'
}

export const PlanRow = memo(function PlanRow({ page, plan, shape }: PlanRowProps) {
  const { id, config, latest_run, next_due_at } = plan
  // The selector gives a boolean, so a new selection changes the result just for the row that
  // loses it and the one that gains it.
  const isSelected = useStore(page.selected, selected => selected.id === id)
  const place = useStore(page, ({ snapshot }) => planExecutionLabel(config, snapshot.targets))
  const time = config.schedule.trigger === 'event' ? '条件满足后执行' : planTimeLabel(next_due_at)
  // A run in progress outranks the plan's own status: an active plan shows running during its run,
  // and active again afterwards.
  const state = <PlanState state={latest_run && isPlanRunActive(latest_run.state) ? latest_run.state : config.status} />
  const icon = config.type === 'agent' ? 'Bot' : User
  // With undefined instead of false, React leaves the attribute out.
  const button = { 'aria-current': isSelected || undefined, onClick: () => page.select(id) }

  if (shape === 'tile') {
    return (
      <button type="button" className="vrd-plan-tile" title={place} {...button}>
        <small className="vrd-plan-kind">
          <Icon name={icon} size={14} />
          {state}
        </small>
        <span>{config.title}</span>
        <small className="vrd-plan-place">{place}</small>
        <small>{time}</small>
      </button>
    )
  }
  return (
    <RowButton
      data-lines="2"
      mark={<Icon name={icon} tone="muted" />}
      value={
        <>
          <span>{time}</span>
          {state}
        </>
      }
      {...button}
    >
      <span>{config.title}</span>
      <small>{place}</small>
    </RowButton>
  )
})
