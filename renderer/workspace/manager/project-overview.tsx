import { useState } from 'react'
import type { SessionRow } from '../../../common/workbench/index.ts'
import { useStore } from '../../base/index.ts'
import { Button, Notice } from '../../ui/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import type { SidebarProjectEntry } from '../projects/project-entries.ts'
import { useSessionPage, useWantedPage } from '../projects/use-session-page.ts'
import { OverviewSessions, OverviewStatistics } from './overview-sessions.tsx'
import { ProjectFileBrowser } from './project-file-browser.tsx'
import type { FirstPages } from './project-files-store.ts'
import { ProjectSettings } from './project-settings.tsx'
import { TopicFileEditor } from './topic-file-editor.tsx'

interface ProjectOverviewProps {
  page: WorkspaceStore
  project: SidebarProjectEntry
  fileCache: FirstPages
}

export function ProjectOverview({ page, project, fileCache }: ProjectOverviewProps) {
  const { workbench, moves } = page
  const { id: projectId, archived } = project
  const { catalog } = page.projects
  const { busy, error } = useStore(workbench, ({ busy, error }) => ({ busy, error }))
  const scope = { projectId, archived: false, search: '' }
  const sessions = useSessionPage(catalog, scope)
  useWantedPage(catalog, scope, true)
  const [message, setMessage] = useState('')
  const [linking, setLinking] = useState<{ session: SessionRow; paths: string[] }>()
  const failure = error || sessions.error
  const choosePaths = (paths: string[]) => setLinking(linking && { ...linking, paths })

  async function saveLinks({ id, topicFiles }: SessionRow, paths: string[]) {
    const expectedRevision = topicFiles?.revision ?? 0
    if (!(await workbench.execute({ kind: 'topicFiles', projectId, id, expectedRevision, paths }))) return
    setLinking(undefined)
    setMessage('会话文件关联已保存。')
    catalog.invalidate()
  }

  return (
    <section className="vrd-pane vrd-project-manager" aria-label="项目概览">
      <header className="vrd-bar">
        <h1>{project.name}</h1>
        <small title={project.subtitle}>{project.subtitle}</small>
        <Button variant="ghost" onClick={() => page.showManager(null)}>
          返回项目列表
        </Button>
      </header>
      {(failure || message) && (
        <Notice flush role={failure ? 'alert' : 'status'} className="vrd-retry-notice">
          <span>{failure || message}</span>
          {!error && sessions.error && (
            <Button size="sm" onClick={sessions.retry}>
              重试读取会话
            </Button>
          )}
        </Notice>
      )}
      <div className="vrd-page vrd-project-overview">
        <ProjectSettings
          project={project}
          busy={busy}
          onSave={fields => workbench.execute({ kind: 'projectUpdate', id: projectId, ...fields })}
          onMessage={setMessage}
        />
        {archived && <p className="vrd-project-empty">项目已归档，恢复后可编辑。</p>}
        <OverviewStatistics page={sessions} />
        <div className="vrd-project-row-actions">
          <Button
            variant="primary"
            disabled={busy || archived}
            onClick={() => moves.open(projectId, { newTopic: true })}
          >
            新建会话
          </Button>
          <Button onClick={() => moves.open(projectId, { files: true })}>打开项目文件</Button>
        </div>
        <OverviewSessions
          projectId={projectId}
          page={sessions}
          mayLink={!busy && !archived}
          onOpen={session => moves.open(projectId, { session })}
          onLink={session => setLinking({ session, paths: session.topicFiles?.paths ?? [] })}
        />
        {linking && (
          <TopicFileEditor
            {...linking}
            busy={busy}
            onChange={choosePaths}
            onSave={() => saveLinks(linking.session, linking.paths)}
            onCancel={() => setLinking(undefined)}
          />
        )}
        <ProjectFileBrowser project={project} cache={fileCache} selected={linking?.paths} onSelected={choosePaths} />
      </div>
    </section>
  )
}
