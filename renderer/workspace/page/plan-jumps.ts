import type { PlanAssociation } from '../../../common/plans/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { nameOf } from '../../../lib/pure/text/project-paths.ts'
import { forgetPlanJump, raiseWindowEvent, readPlanJump } from '../../base/index.ts'
import { takePlanRunJump } from '../../plans/index.ts'
import { selectProject } from '../workbench/selectors.ts'
import type { WorkspaceStore } from './workspace-store.ts'

/** Opens what the plans page has left for the workspace: a run's session, or something that a plan refers to. */
export function followPlanJumps(page: WorkspaceStore): Unsubscribe {
  const { workbench } = page
  let lastPlace: string | undefined
  return workbench.subscribe(() => {
    const { view, busy } = workbench.state
    // A busy workbench turns every request down.
    if (!view || busy) return
    const place = JSON.stringify([selectProject(workbench.state)?.id, view.projectId, view.sessionId])
    if (place === lastPlace) return
    lastPlace = place
    void openRun(page).then(() => openAssociation(page))
  })
}

async function openRun(page: WorkspaceStore): Promise<void> {
  const jump = takePlanRunJump(page.accountRevision)
  if (!jump) return
  if (jump === 'unreadable') return page.workbench.setError('执行会话暂时无法打开，请刷新后重试。')
  const { target, sessionId } = jump
  if (target?.kind === 'cloud_computer') {
    await page.moves.openCloudTarget({ computerId: target.target_id, projectId: target.project_id, sessionId })
    return
  }
  // The run may be an old one, of another project than the workspace shows.
  const place = target ? { projectId: target.project_id, archived: null } : {}
  if (await page.workbench.execute({ kind: 'sessionOpen', id: sessionId, ...place })) {
    page.showSession(null)
    page.selectTab('chat')
  }
}

/** What can't be opened yet stays for the next change of project or session, and what is another page's for that. */
async function openAssociation(page: WorkspaceStore): Promise<void> {
  const { kind, ref, path, projectId } = readPlanJump()
  if ((kind === 'project' || kind === 'session') && ref && typeof ref === 'string') {
    if (!(await page.workbench.execute({ kind: kind === 'project' ? 'projectSelect' : 'sessionOpen', id: ref }))) return
    forgetPlanJump()
    page.showSession(null)
    page.selectTab('chat')
  } else if (kind === 'local-file' && path && typeof path === 'string') {
    const project = selectProject(page.workbench.state)
    if (!project || (projectId && projectId !== project.id)) return
    forgetPlanJump()
    page.showSession(null)
    page.openFile(path)
  }
}

/** The application's root takes it to the plans page. */
export function addFileToPlan(projectId: string, path: string): void {
  const association: PlanAssociation = {
    id: `local-file-${projectId}-${path}`,
    kind: 'local-file',
    role: 'context',
    label: nameOf(path),
    ref: path,
    path,
    projectId,
  }
  raiseWindowEvent('vrd:add-to-plan', { association })
}
