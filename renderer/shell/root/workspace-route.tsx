/*
 * Gives the workspace page its account revision, or 0 when the account has none.
 */
import { WorkspacePage } from '../../workspace/index.ts'
import type { PageProps } from '../page-props.ts'

export function WorkspaceRoute({ snapshot, sidebarHost }: PageProps) {
  return <WorkspacePage accountRevision={snapshot.account.revision ?? 0} sidebarHost={sidebarHost} />
}
