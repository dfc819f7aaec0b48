/*
 * Shows one project: its settings, session statistics, sessions and files. The statistics, the
 * session list and the files button share the page of sessions that useSessionPage returns. Tying
 * files to a session spans two children: picking a session sets linking, which opens
 * TopicFileEditor and brings up the checkboxes in ProjectFileBrowser, and both report changes
 * through choosePaths. Saving goes to the cloud operations when cloudTargetOf gives a target, and
 * to the local workbench otherwise.
 */
import { useState } from 'react'
import type { SessionRow } from '../../../common/workbench/index.ts'
import { Button, Notice } from '../../ui/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { cloudTargetOf, isBrowsable, isManageable, isReachable, saveCloudProject } from '../projects/cloud-projects.ts'
import { type ProjectFields, type SidebarProjectEntry, scopeOf } from '../projects/project-entries.ts'
import { useSessionPage, useWantedPage } from '../projects/use-session-page.ts'
import { OverviewSessions, OverviewStatistics } from './overview-sessions.tsx'
import { ProjectFileBrowser } from './project-file-browser.tsx'
import type { FirstPages } from './project-files-store.ts'
import { ProjectSettings } from './project-settings.tsx'
import { TopicFileEditor } from './topic-file-editor.tsx'
import { useManagerProgress } from './use-manager-progress.ts'

interface ProjectOverviewProps {
  page: WorkspaceStore
  project: SidebarProjectEntry
  /**
   * Made by ProjectManager, so it outlives this component, which is mounted anew for each project.
   */
  fileCache: FirstPages
}

export function ProjectOverview({ page, project, fileCache }: ProjectOverviewProps) {
  const { workbench, moves, cloudOperations } = page
  const { id: projectId, archived, cloud } = project
  const computerId = cloud?.computer.id
  const { catalog } = page.projects
  const { busy, error } = useManagerProgress(page)
  const scope = scopeOf(project, false)
  const sessions = useSessionPage(catalog, scope)
  useWantedPage(catalog, scope, true)
  const [message, setMessage] = useState('')
  // Undefined while no files are being chosen. The paths are a draft that starts from the
  // session's saved ones; cancelling drops it.
  const [linking, setLinking] = useState<{ session: SessionRow; paths: string[] }>()
  // A failed request comes before a failed reading of the sessions. The retry button appears only
  // when the latter is the one shown, since it can do nothing about the former.
  const failure = error || sessions.error
  // Swaps the paths and keeps the session. When linking is undefined it stays so, and a change of
  // paths alone can't open the editor.
  const choosePaths = (paths: string[]) => setLinking(linking && { ...linking, paths })

  // Files are shown beside a session, to which they can then be handed. A cloud project's can't be without one.
  const [filesSession] = sessions.sessions
  // A local project passes even with no session, in which case the button hands over undefined. A
  // cloud project needs both a first session and a computer with the files capability.
  const hasFiles = !cloud || (filesSession && cloud.computer.capabilities.files)
  // Enough for starting a session; linking files asks in addition that the project be browsable.
  const mayChange = !busy && !archived && isReachable(project)

  // The boolean tells ProjectSettings whether to drop what was typed, so a failed save must not
  // come back as true.
  function save(fields: ProjectFields): Promise<boolean> {
    const target = cloudTargetOf(project)
    if (target) return saveCloudProject(cloudOperations, target, fields)
    return workbench.execute({ kind: 'projectUpdate', id: projectId, ...fields })
  }

  // The session is the row as it was when linking began, so the revision sent along is that of the
  // links the draft started from, or 0 for a session that has none yet. The same links go out on
  // either route; only the addressing differs.
  async function saveLinks({ id, topicFiles }: SessionRow, paths: string[]) {
    setMessage('')
    const links = { expectedRevision: topicFiles?.revision ?? 0, paths }
    const target = cloudTargetOf(project, id)
    const saving = target
      ? cloudOperations.run(target, 'session.files', links)
      : workbench.execute({ kind: 'topicFiles', projectId, id, ...links })
    // After a failure the editor stays open with the draft, so the user can try again without
    // choosing the files anew.
    if (!(await saving)) return
    setLinking(undefined)
    setMessage('会话文件关联已保存。')
    // Until the rows are read again they carry the old paths and revision, and linking the same
    // session once more would start from those.
    catalog.invalidate()
  }

  return (
    <section className="vrd-pane vrd-project-manager" aria-label="项目概览">
      <header className="vrd-bar">
        <h1>{project.name}</h1>
        <small className="vrd-bar-note" title={project.subtitle}>
          {project.subtitle}
        </small>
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
        <ProjectSettings project={project} busy={busy} onSave={save} onMessage={setMessage} />
        {archived && <p className="vrd-project-empty">项目已归档，恢复后可编辑。</p>}
        {!archived && !isManageable(project) && (
          <p className="vrd-project-empty">云端电脑离线或尚未支持项目编辑，当前可查看已同步的信息。</p>
        )}
        <OverviewStatistics page={sessions} />
        <div className="vrd-project-row-actions">
          <Button
            variant="primary"
            disabled={!mayChange}
            onClick={() => moves.open(projectId, { computerId, newTopic: true })}
          >
            新建会话
          </Button>
          <Button
            disabled={!hasFiles}
            onClick={() => moves.open(projectId, { computerId, session: filesSession, files: true })}
          >
            打开项目文件
          </Button>
        </div>
        <OverviewSessions
          localProjectId={project.local?.id}
          page={sessions}
          mayLink={mayChange && isBrowsable(project)}
          onOpen={session => moves.open(projectId, { computerId, session })}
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
        {isBrowsable(project) ? (
          <ProjectFileBrowser
            revision={page.accountRevision}
            project={project}
            cache={fileCache}
            selected={linking?.paths}
            onSelected={choosePaths}
          />
        ) : (
          <p className="vrd-project-empty">云端执行端更新后，可直接浏览项目文件。</p>
        )}
      </div>
    </section>
  )
}
