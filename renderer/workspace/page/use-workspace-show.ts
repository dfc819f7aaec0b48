/*
 * Lets an agent's request put a view or a file before the user. The session and view are read
 * through functions, so a waiting request meets the page as it is then, not as it was at the
 * render.
 */
import { relativeToRoot } from '../../../common/files/index.ts'
import { isLaidOut, useOwnedStore } from '../../base/index.ts'
import { selectProjectRoot } from '../workbench/selectors.ts'
import { AgentViewRequests, type ShownWorkspace } from './agent-view-requests.ts'
import type { WorkspaceStore } from './workspace-store.ts'

export function useWorkspaceShow(page: WorkspaceStore): void {
  const workspace: ShownWorkspace = {
    taskId: () => page.workbench.selectedSession,
    view: () => page.shownView,
    show: (view, path) => page.show(view, path),
    fileReady: path => isPreviewed(relativeToRoot(path, selectProjectRoot(page.workbench.state))),
  }
  useOwnedStore(() => new AgentViewRequests({ desktop: window.desktop, workspace }))
}

/**
 * Comparing in code spares escaping the path for a selector. A preview that is in the document but
 * not laid out doesn't count.
 */
function isPreviewed(path: string): boolean {
  const previews = [...document.querySelectorAll<HTMLElement>('[data-previewed-path]')]
  return previews.some(preview => preview.dataset.previewedPath === path && isLaidOut(preview))
}
