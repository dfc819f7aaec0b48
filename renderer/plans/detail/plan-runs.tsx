/*
 * Lists the runs that `page.selected` holds, each with its outcome, time and report. A run with a
 * session can be opened, and an active one can be cancelled through the page's store. While there
 * is a cursor, older runs can be loaded.
 */
import { type CloudPlanRun, isPlanRunActive, planErrorHint, planTimeLabel } from '../../../common/plans/index.ts'
import { useStore } from '../../base/index.ts'
import { Button } from '../../ui/index.ts'
import { PlanState } from '../parts/plan-state.tsx'
import { outcomeLabel } from '../store/plan-actions.ts'
import { type PlansStore, selectLocked } from '../store/plans-store.ts'

export function PlanRuns({ page, onOpenRun }: { page: PlansStore; onOpenRun: (run: CloudPlanRun) => void }) {
  // Runs and paging come from the selection and the lock from the page, so older runs can be
  // loaded while an operation is under way.
  const { runs, cursor, loadingOlder } = useStore(page.selected)
  const locked = useStore(page, selectLocked)
  // The state shown prefers the latest result's status, but cancelling depends on the run's own
  // state. After a request to cancel, the button stays in view, disabled, until the run is no
  // longer active.
  return (
    <section>
      <h3>执行记录</h3>
      {runs.length === 0 && <small>暂无执行记录</small>}
      {runs.map(run => (
        <article key={run.id} className="vrd-plan-record">
          <PlanState state={run.latest_result?.status ?? run.state} label={outcomeLabel(run)} />
          <small>{planTimeLabel(run.created_at)}</small>
          <p className="vrd-plan-text">{reportOf(run)}</p>
          <div className="vrd-plan-buttons">
            {run.session_id && (
              <Button size="sm" onClick={() => onOpenRun(run)}>
                查看会话
              </Button>
            )}
            {isPlanRunActive(run.state) && (
              <Button
                size="sm"
                disabled={locked || Boolean(run.cancel_requested)}
                onClick={() => page.cancelRun(run.id)}
              >
                取消本次执行
              </Button>
            )}
          </div>
        </article>
      ))}
      {cursor && (
        <Button disabled={loadingOlder} onClick={() => page.selected.loadOlder()}>
          加载更早记录
        </Button>
      )}
    </section>
  )
}

/**
 * An empty summary falls through to the reason, and a run with neither reads as waiting for its
 * result.
 */
function reportOf({ latest_result, reason }: CloudPlanRun): string {
  return latest_result?.summary || (reason ? planErrorHint(reason) : '等待执行结果')
}
