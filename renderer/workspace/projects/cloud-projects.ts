/*
 * Answers what may be done with a project entry, local or cloud, and works out a cloud project's
 * sessions and counts from the workspace already in hand. The checks let a local project pass
 * outright and look at the computer's state and capabilities for a cloud one. The page and the
 * summary both pick the project's own out of all the sessions of its computer, so neither makes a
 * request. Saving is the one step that goes out, through the operation runner.
 */
import type { SidebarPage } from '../../../common/workbench/index.ts'
import { type CloudReadRecords, toCloudSidebarSession } from '../../base/index.ts'
import type { CloudSessionTarget, CloudSidebarOperationRunner, CloudWorkspace } from '../../remote/index.ts'
import type { ProjectFields, SidebarProjectEntry } from './project-entries.ts'
import type { PageScope } from './read-session-page.ts'

export const isReachable = ({ cloud }: SidebarProjectEntry): boolean => !cloud || cloud.computer.state === 'ready'

/** Whether it can be renamed, archived and restored now. */
export function isManageable(project: SidebarProjectEntry): boolean {
  return isReachable(project) && (!project.cloud || project.cloud.computer.capabilities.project_management_v1 === true)
}

/** Whether its files can be listed, and tied to its sessions. */
export function isBrowsable({ cloud }: SidebarProjectEntry): boolean {
  // A computer that isn't ready may still pass here, unlike in `isManageable`.
  return !cloud || cloud.computer.capabilities.project_topics_v1 === true
}

/** Nothing for a local project. */
export function cloudTargetOf({ cloud, id }: SidebarProjectEntry, sessionId?: string): CloudSessionTarget | undefined {
  return cloud && { computerId: cloud.computer.id, projectId: id, sessionId }
}

export function saveCloudProject(
  operations: CloudSidebarOperationRunner,
  target: CloudSessionTarget,
  { expectedRevision, ...patch }: ProjectFields,
): Promise<boolean> {
  // The revision goes beside the patch, so that `patch` holds just the name and the description.
  return operations.run(target, 'project.update', { expectedRevision, patch })
}

/** A computer names all of its sessions at once, so the list is always whole. */
export function cloudSessionPage(workspace: CloudWorkspace, scope: PageScope, marks: CloudReadRecords): SidebarPage {
  const { projectId, archived, search } = scope
  // Only the title is lowered here, so `search` must come in lower case. An empty one matches
  // every title.
  const sessions = workspace.sessions
    .filter(it => it.project_id === projectId && it.archived === archived && it.title.toLowerCase().includes(search))
    .map(session => ({ ...toCloudSidebarSession(workspace, session, marks), topicFiles: session.topicFiles }))
    .sort((a, b) => b.updatedAt - a.updatedAt)
  return { projectId, archived, search, sessions, nextCursor: null, total: sessions.length }
}

export function cloudSummaryOf({ sessions }: CloudWorkspace, projectId: string) {
  const own = sessions.filter(({ project_id, archived }) => project_id === projectId && !archived)
  // A session without a status fits neither count and adds to `sessionCount` alone.
  const countOf = (...statuses: string[]) => own.filter(({ status = '' }) => statuses.includes(status)).length
  // With no sessions the latest time stays 0, which `||` turns into undefined.
  return {
    sessionCount: own.length,
    lastActivityAt: own.reduce((latest, { updated_at }) => Math.max(latest, updated_at), 0) || undefined,
    runningCount: countOf('running', 'children_running', 'active'),
    waitingCount: countOf('waiting_input'),
  }
}
