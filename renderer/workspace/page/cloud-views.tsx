/*
 * Draws up to three views over one store of cloud computers: the chosen cloud session, the
 * computer manager and the running status panel. The page's state decides about the first two, the
 * location's state about the panel. A choice made in one of them goes back to the page or its
 * moves, and the session view passes its catalog to the shared store through cloud.accept.
 */
import { useState } from 'react'
import { RenderErrorBoundary, useCloudSessionReadMarks, useLocation, useStore } from '../../base/index.ts'
import {
  CloudComputerManager,
  CloudSessionView,
  cloudTargetKey,
  RunningStatusPanel,
  useCloudComputers,
} from '../../remote/index.ts'
import { showsManager } from './workspace-layout.ts'
import type { WorkspaceStore } from './workspace-store.ts'

/** Keeps the picture of the cloud computers and the read marks up to date, and draws the views of them. */
export function CloudViews({ page }: { page: WorkspaceStore }) {
  const { accountRevision, moves } = page
  const computerManager = useStore(page, state => state.computerManager)
  const showsProjects = useStore(page, ({ manager }) => manager !== null)
  // A hidden session view stays mounted and is only told so, which keeps its React state until the
  // target goes.
  const { target, hidden } = useStore(page, state => ({ target: state.cloudTarget, hidden: showsManager(state) }))
  const status = useStatusRequest()
  // The flag holds while the panel, the project manager or the computer manager is open. A cloud
  // session alone leaves it false.
  const cloud = useCloudComputers(accountRevision, status.isOpen || showsProjects || computerManager !== null)
  const workspaces = useStore(cloud, state => state.workspaces)
  useCloudSessionReadMarks(accountRevision, workspaces)

  return (
    <>
      {target && (
        // What a computer says may be damaged, and must not take the way to the other sessions along.
        <RenderErrorBoundary scope="page" resetKey={cloudTargetKey(target)} active={!hidden}>
          <CloudSessionView
            target={target}
            hidden={hidden}
            revision={accountRevision}
            onTargetChange={next => page.setCloudTarget(next)}
            onCatalog={cloud.accept}
          />
        </RenderErrorBoundary>
      )}
      {computerManager && (
        <CloudComputerManager
          cloud={cloud}
          computerId={computerManager.computerId}
          onSelect={id => page.showComputers(id)}
          onOpenProject={target => moves.openCloudTarget(target)}
          onCreateProject={id => page.projectDialogs.startNewInCloud(id)}
          onBack={() => page.closeManager()}
        />
      )}
      {status.isOpen && (
        <RunningStatusPanel
          cloud={cloud}
          anchorSelector=".sidebar-user-entry"
          onCloudSelect={target => moves.openCloudTarget(target)}
          onOpenComputer={id => moves.openComputers(id)}
          onClose={status.close}
        />
      )}
    </>
  )
}

/** Each wish opens the panel once. */
function useStatusRequest() {
  const wish = useLocation().state?.desktopTaskStatus
  // Keeps the wish that was closed, not a mere yes or no. After wish 5 was closed, 5 stays shut,
  // but a later 6 differs from it and opens the panel again.
  const [closed, setClosed] = useState<number>()
  return { isOpen: wish !== undefined && wish !== closed, close: () => setClosed(wish) }
}
