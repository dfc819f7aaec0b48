/*
 * Puts the file workbench of the selected project into the page's files tab. FilesHost picks the
 * project, and ProjectFiles turns the state of the page and the workbench into props and sends the
 * callbacks back to them. Another tab only hides the section, so the workbench stays mounted.
 */
import { lazy, Suspense, useState } from 'react'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import { useStore } from '../../base/index.ts'
import { useArchivedSession } from '../../composer/index.ts'
import { selectProject } from '../workbench/selectors.ts'
import { addFileToPlan } from './plan-jumps.ts'
import { isSplit, showsLocalSession } from './workspace-layout.ts'
import type { WorkspaceStore } from './workspace-store.ts'

/**
 * Loaded when it is first drawn. lazy expects a default export, so the named one is wrapped.
 */
const FileWorkbench = lazy(async () => ({ default: (await import('../../files/index.ts')).FileWorkbench }))

interface FilesHostProps {
  page: WorkspaceStore
  onPreviewChange: (open: boolean) => void
}

/** The project's file workbench. It also lives while another tab is shown, since it holds unsaved edits. */
export function FilesHost(props: FilesHostProps) {
  const project = useStore(props.page.workbench, selectProject)
  // The key gives another project a fresh instance, so neither edits nor the remembered request
  // pass from one project to the next.
  return project ? <ProjectFiles key={project.id} project={project} {...props} /> : null
}

function ProjectFiles({ page, project, onPreviewChange }: FilesHostProps & { project: ProjectRecord }) {
  const { workbench } = page
  const state = useStore(page)
  const { view, busy } = useStore(workbench, ({ view, busy }) => ({ view, busy }))
  const archived = useArchivedSession(view)
  // useState keeps the request found at mounting. While the page still holds that same one,
  // openPath is null, so a path asked for in the former project isn't opened in this one. A newer
  // request differs and goes through.
  const [earlierProjectsRequest] = useState(state.fileRequest)
  const sessionId = view?.sessionId
  const selected = state.tab === 'files'

  return (
    <section className="vrd-pane vrd-files-host" aria-label="项目文件" hidden={!selected}>
      <Suspense>
        <FileWorkbench
          docked
          project={project}
          openPath={state.fileRequest === earlierProjectsRequest ? null : state.fileRequest}
          visible={selected && showsLocalSession(state)}
          split={isSplit(state)}
          referenceDisabled={busy || !sessionId || Boolean(archived)}
          onReferenceToAgent={path => sessionId && workbench.execute({ kind: 'agentReference', sessionId, path })}
          onAddToPlan={path => addFileToPlan(project.id, path)}
          onWebLink={(url, external) => page.openLink(url, external)}
          onPreviewChange={onPreviewChange}
          onClose={() => page.selectTab('chat')}
        />
      </Suspense>
    </section>
  )
}
