/*
 * Puts the plans page together around one store, which the toolbar, proposals, lists, editor and
 * detail dialog share. The container makes that store, activates it while the page is shown, and
 * lets the editor take precedence over the dialog. Opening a run leaves a jump for the workspace
 * page and navigates there.
 */
import { useEffect, useRef } from 'react'
import type { CloudPlanRun } from '../../../common/plans/index.ts'
import { useFocusAfterRemoval, useGuardedNavigate, useOwnedStore, useStore } from '../../base/index.ts'
import { Button, findNextTabStop } from '../../ui/index.ts'
import { connectPlans } from '../client/connect-plans.ts'
import { PlanDetailDialog } from '../detail/plan-detail-dialog.tsx'
import { PlanEditor } from '../editor/plan-editor.tsx'
import { PlanNotices } from '../parts/plan-notices.tsx'
import { PlansStore } from '../store/plans-store.ts'
import { PlanMigrationNotice } from './migration-notice.tsx'
import { OpenProposals } from './open-proposals.tsx'
import { PlansToolbar } from './plans-toolbar.tsx'
import { leavePlanRunJump } from './run-jump.ts'
import { ShownPlans } from './shown-plans.tsx'
import { useCanCreate } from './use-can-create.ts'
import '../parts/parts.css'
import './calendar.css'
import './plans.css'

/** It belongs to one account revision, and stays while other pages are shown. */
export function PlansPageContainer({ active, revision }: { active: boolean; revision: number }) {
  const page = useOwnedStore(() => new PlansStore(connectPlans(window.desktop, revision)))
  // Whatever activate returns serves as the cleanup, so it runs when the page is hidden as well as
  // when it is unmounted.
  useEffect(() => (active ? page.activate() : undefined), [page, active])
  const navigate = useGuardedNavigate()
  const isEditing = useStore(page.editor, ({ edit }) => edit !== null)
  const selectedId = useStore(page.selected, ({ id }) => id)
  const selected = useStore(page, () => page.findPlan(selectedId))
  // While the editor is open the selection is not cleared here; the dialog is merely not drawn.
  const detailed = active && !isEditing ? selected : undefined
  const pane = useRef<HTMLElement>(null)
  useFocusAfterRemoval(pane, findNextTabStop)

  function openRun(run: CloudPlanRun) {
    // This container stays mounted after the navigation, so a selection left standing would show
    // the dialog again on return.
    page.selected.clear()
    // The jump is written in the callback, not before the call, which would leave one in storage
    // even if the navigation were refused.
    void navigate('/workspace', {}, () => leavePlanRunJump(run, revision))
  }

  // Hidden rather than removed when inactive, so the store and an open editor outlast a visit to
  // another page.
  return (
    <div className="vrd-split" data-narrow={isEditing ? 'side' : undefined} hidden={!active}>
      <section ref={pane} className="vrd-pane">
        <PlansBar page={page} />
        {!isEditing && !detailed && <PlanNotices page={page} />}
        {active && <PlanMigrationNotice revision={revision} />}
        <PlansToolbar page={page} />
        <div className="vrd-plans">
          <OpenProposals page={page} active={active} />
          <ShownPlans page={page} />
        </div>
      </section>
      <PlanEditor page={page} />
      {detailed && <PlanDetailDialog page={page} plan={detailed} onOpenRun={openRun} />}
    </div>
  )
}

function PlansBar({ page }: { page: PlansStore }) {
  const { connected, saving, snapshot, message } = useStore(page)
  return (
    <header className="vrd-bar vrd-plans-bar">
      <h1>计划</h1>
      <small>{connected ? '云端保存 · 所有设备同步' : offlineText(snapshot.at, message)}</small>
      <Button variant="ghost" disabled={saving} onClick={() => page.refresh()}>
        刷新
      </Button>
      <Button disabled={!useCanCreate(page)} onClick={() => page.create()}>
        ＋ 新建计划
      </Button>
    </header>
  )
}

/** While a message stands below, it says why nothing has come yet. */
function offlineText(syncedAt: number, message: string): string {
  // A time of 0 counts as never synced, so the text about connecting belongs to the first load
  // alone.
  if (syncedAt) return `离线查看 · 最近同步 ${new Date(syncedAt).toLocaleString('zh-CN')}`
  return message ? '' : '正在连接云端计划…'
}
