/*
 * Mounts the apps workspace and the dialog for local MCP, each loaded when first rendered.
 * AppsHost decides how long a mount lives, by its key; AppTabsMount hands the workbench's context
 * down and passes the workspace's callbacks on to the page.
 */
import { lazy, Suspense, useState } from 'react'
import { useStore, useWasActive } from '../../base/index.ts'
import { loadAppTabsWorkspace, loadLocalMcpDialog } from '../../components/index.ts'
import { selectProject } from '../workbench/selectors.ts'
import { showsLocalSession } from './workspace-layout.ts'
import type { WorkspaceStore } from './workspace-store.ts'

/**
 * React's lazy expects an object with a default component, so what the loader gives is wrapped in
 * one.
 */
const AppTabsWorkspace = lazy(async () => ({ default: await loadAppTabsWorkspace() }))
const LocalMcpDialog = lazy(async () => ({ default: await loadLocalMcpDialog() }))

/** The apps start afresh for each account and project, and stay while other tabs are shown. */
export function AppsHost({ page }: { page: WorkspaceStore }) {
  // Wrapping the id in an object keeps two cases apart: without a view nothing is rendered, while
  // a view that has no project still gets its apps.
  const shown = useStore(page.workbench, ({ view }) => view && { projectId: view.projectId })
  // Kept above the keyed mount, so the dialog stays open when the project changes.
  const [mcpOpen, setMcpOpen] = useState(false)
  if (!shown) return null
  return (
    <>
      <AppTabsMount
        key={JSON.stringify([page.accountRevision, shown.projectId])}
        page={page}
        onOpenMcp={() => setMcpOpen(true)}
      />
      <Suspense>{mcpOpen && <LocalMcpDialog onClose={() => setMcpOpen(false)} />}</Suspense>
    </>
  )
}

function AppTabsMount({ page, onOpenMcp }: { page: WorkspaceStore; onOpenMcp: () => void }) {
  const { visible, request } = useStore(page, state => ({
    visible: state.tab === 'apps' && showsLocalSession(state),
    request: state.appsRequest,
  }))
  const context = useStore(page.workbench, state => ({
    projectId: state.view?.projectId ?? undefined,
    project: selectProject(state),
    sessionId: state.view?.sessionId ?? undefined,
    threadId: state.view?.state?.threadId ?? undefined,
  }))
  // Remembers the serial found at mounting, since that request was made before this mount and must
  // not be carried out again. Mounted at serial 4, the workspace gets null for 4 and the request
  // itself from 5 on.
  const [earlierProjectsSerial] = useState(request?.serial)
  // Nothing is loaded before the apps are first visible. The serial above is taken earlier, at
  // mounting; taken only now, the very request that opened the tab would pass for an old one.
  if (!useWasActive(visible)) return null

  return (
    <Suspense>
      <AppTabsWorkspace
        {...context}
        accountRevision={page.accountRevision}
        visible={visible}
        request={request?.serial === earlierProjectsSerial ? null : request}
        onActiveChange={appId => page.setActiveApp(appId)}
        onFile={path => page.openFile(path)}
        onContinue={text => page.continueInConversation(text)}
        onOpenMcp={onOpenMcp}
      />
    </Suspense>
  )
}
