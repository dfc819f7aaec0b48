/*
 * Adapts the workspace page to the root's page props, passing on just the account revision, or 0
 * without one, and the sidebar host.
 */
import type { ComponentType } from 'react'
import { loadWorkspacePage } from '../../workspace/index.ts'
import type { PageProps } from '../page-props.ts'

export async function loadWorkspaceRoute(): Promise<ComponentType<PageProps>> {
  const WorkspacePage = await loadWorkspacePage()
  return ({ snapshot, sidebarHost }) => (
    <WorkspacePage accountRevision={snapshot.account.revision ?? 0} sidebarHost={sidebarHost} />
  )
}
