/*
 * Shows one plan in a dialog, with its state, note, linked resources and records, and the buttons
 * that change it. The plan comes in as a prop, while targets, capabilities and the lock are read
 * from the page's store, to which the buttons also send their actions. The dialog has no open
 * state of its own: it is open while it is rendered, and closing it clears `page.selected`.
 */
import { useState } from 'react'
import { type CloudPlan, type CloudPlanRun, isPlanRunActive, planExecutionLabel } from '../../../common/plans/index.ts'
import { useFocusReturn, useStore } from '../../base/index.ts'
import { Button, CloseButton, Dialog, DialogContent, DialogTitle, findNextTabStop } from '../../ui/index.ts'
import { PlanNotices } from '../parts/plan-notices.tsx'
import { PlanState } from '../parts/plan-state.tsx'
import { offeredActions } from '../store/plan-actions.ts'
import { type PlansStore, selectLocked } from '../store/plans-store.ts'
import { PlanExtraRecords } from './plan-extra-records.tsx'
import { PlanRuns } from './plan-runs.tsx'
import './detail.css'

interface OfPlan {
  page: PlansStore
  plan: CloudPlan
}

export function PlanDetailDialog({ page, plan, onOpenRun }: OfPlan & { onOpenRun: (run: CloudPlanRun) => void }) {
  const { targets, revision } = useStore(page, ({ snapshot: { targets, revision } }) => ({ targets, revision }))
  const { config } = plan
  // Given the lock because the buttons are disabled while it holds, and a button that is disabled
  // can lose the focus.
  useFocusReturn(useStore(page, selectLocked))
  // The initialiser runs on the first render, when the focus is still on the element from which
  // the dialog was opened. Any later, `document.activeElement` could lie inside the dialog.
  const [findNextRow] = useState(() => findNextTabStop(document.activeElement))

  /** An archived plan has left the list, and with it the row to which the dialog returns the focus. */
  function passFocusOn() {
    // The focus is on the body when the element it should have returned to is gone. If it has
    // found another place, it is left there.
    if (document.activeElement === document.body) findNextRow()?.focus()
  }

  return (
    <Dialog open onOpenChange={() => page.selected.clear()}>
      <DialogContent size="document" className="vrd-plan-detail" showCloseButton={false} onCloseAutoFocus={passFocusOn}>
        <DetailBar page={page} plan={plan} />
        <div className="vrd-plan-detail-body">
          <PlanNotices page={page} flush={false} />
          <p className="vrd-plan-detail-place">
            <PlanState state={config.status} />
            <small>{planExecutionLabel(config, targets)}</small>
          </p>
          <p className="vrd-plan-text">{config.note || '暂无备注'}</p>
          <StateButtons page={page} plan={plan} />
          {config.associations.length > 0 && (
            <section>
              <h3>关联资源</h3>
              {config.associations.map(({ id, label, ref }) => (
                <p key={id} className="vrd-plan-text">
                  {label} <small>{ref}</small>
                </p>
              ))}
            </section>
          )}
          <PlanExtraRecords key={plan.id} client={page.client} plan={plan} revision={revision} />
          <PlanRuns page={page} onOpenRun={onOpenRun} />
        </div>
      </DialogContent>
    </Dialog>
  )
}

/**
 * The lock disables editing, archiving and deleting but not closing, so the dialog can be left
 * while an operation is under way.
 */
function DetailBar({ page, plan }: OfPlan) {
  const locked = useStore(page, selectLocked)
  // Decides between two opposite actions on one button: `reopen` for an archived plan, `archive`
  // for any other.
  const isArchived = plan.config.status === 'archived'

  function remove() {
    // `confirm` blocks until the user has answered, and nothing is sent on a no. Runs that have
    // started need cancelling one by one, for which `PlanRuns` has a button.
    if (window.confirm('删除这条计划？执行历史仍会保留，已经开始的任务需单独取消。')) void page.act(plan, 'delete')
  }

  return (
    <div className="vrd-bar">
      <DialogTitle>{plan.config.title}</DialogTitle>
      <span className="vrd-spacer" />
      <Button variant="ghost" disabled={locked} onClick={() => page.edit(plan)}>
        编辑
      </Button>
      <Button variant="ghost" disabled={locked} onClick={() => page.act(plan, isArchived ? 'reopen' : 'archive')}>
        {isArchived ? '恢复' : '归档'}
      </Button>
      <Button variant="ghost" disabled={locked} onClick={remove}>
        删除
      </Button>
      <CloseButton label="关闭详情" autoFocus onClick={() => page.selected.clear()} />
    </div>
  )
}

/**
 * Which buttons appear follows from the plan's config. Of their actions `run` goes to `runNow`,
 * and the others go through `act`.
 */
function StateButtons({ page, plan }: OfPlan) {
  const locked = useStore(page, selectLocked)
  // Undefined while the capabilities aren't known, which keeps `run` disabled just as false does.
  const dispatches = useStore(page, ({ capabilities }) => capabilities?.dispatch_enabled)
  // While the latest run is active, no further one can be started from here. The other actions
  // depend on the lock alone.
  const canRun = dispatches && !isPlanRunActive(plan.latest_run?.state)
  return (
    <div className="vrd-plan-buttons">
      {offeredActions(plan.config).map(({ action, label }) => (
        <Button
          key={action}
          disabled={locked || (action === 'run' && !canRun)}
          onClick={() => (action === 'run' ? page.runNow(plan) : page.act(plan, action))}
        >
          {label}
        </Button>
      ))}
    </div>
  )
}
