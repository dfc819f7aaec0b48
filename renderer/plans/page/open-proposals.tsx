/*
 * Lists the snapshot's unexpired proposals as cards, each with what would be created and two
 * buttons that hand the proposal's id and the decision to the store. Nothing is removed here: a
 * card goes when the snapshot no longer has it or its time has run out.
 */
import {
  type CloudPlanConfig,
  type PlanTarget,
  planExecutionLabel,
  planPermissionLabels,
} from '../../../common/plans/index.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { useNow, useStore } from '../../base/index.ts'
import { Button, Icon } from '../../ui/index.ts'
import { type PlansStore, selectLocked } from '../store/plans-store.ts'

export function OpenProposals({ page, active }: { page: PlansStore; active: boolean }) {
  const { proposals, targets } = useStore(page, ({ snapshot: { proposals, targets } }) => ({ proposals, targets }))
  const locked = useStore(page, selectLocked)
  // False while the page is hidden or has no proposals, when no card depends on a moving clock.
  const now = useNow(active && proposals.length > 0)

  // The expiry is in seconds and the clock in milliseconds, so 90 becomes 90000 before they are
  // compared. A proposal that expires exactly now is already left out.
  return proposals
    .filter(({ expires_at }) => expires_at * 1000 > now)
    .map(({ id, config }) => (
      <article key={id} className="vrd-approval-card vrd-open-proposal">
        <div className="vrd-box-head">
          <Icon name="Bot" />
          <b>{`智能体提议创建计划：${withoutDirectionMarks(config.title)}`}</b>
        </div>
        <div className="vrd-approval-body">
          <ProposedPlan config={config} targets={targets} />
          <div className="vrd-plan-buttons">
            <Button disabled={locked} onClick={() => page.decide(id, 'cancel')}>
              取消
            </Button>
            <Button variant="primary" disabled={locked} onClick={() => page.decide(id, 'confirm')}>
              确认创建
            </Button>
          </div>
        </div>
      </article>
    ))
}

function ProposedPlan({ config, targets }: { config: CloudPlanConfig; targets: readonly PlanTarget[] }) {
  const { start_date, local_time, time_zone } = config.schedule
  // Cut to hours and minutes, 09:30:00 reads 09:30. A missing date or time leaves no stray space.
  const start = [start_date, local_time?.slice(0, 5)].filter(Boolean).join(' ')
  const session = config.session_policy.mode === 'existing' ? '在指定会话继续' : '新建专用会话'
  return (
    <div className="vrd-proposed-plan">
      <p className="vrd-plan-text">{withoutDirectionMarks(config.note)}</p>
      <small>{[planExecutionLabel(config, targets), start, time_zone].filter(Boolean).join(' · ')}</small>
      <small>{`${session} · ${planPermissionLabels[config.permission]}`}</small>
    </div>
  )
}
