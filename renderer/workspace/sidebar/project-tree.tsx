/*
 * Draws the projects that aren't archived, one ProjectTreeSessions each, and holds the dialog for
 * editing one of them. Entries come in from the sidebar, and the query, highlight and active
 * session are passed down to the project they concern. A save goes back through the sidebar, which
 * knows whether the project is local or in the cloud.
 */
import { useState } from 'react'
import { useStore } from '../../base/index.ts'
import { EditProjectDialog } from '../projects/edit-project-dialog.tsx'
import type { SidebarProjectEntry } from '../projects/project-entries.ts'
import { useGradualList } from '../projects/use-gradual-list.ts'
import { ProjectTreeSessions } from './project-tree-sessions.tsx'
import type { Sidebar } from './sidebar.ts'

interface ProjectTreeProps {
  sidebar: Sidebar
  projects: SidebarProjectEntry[]
  /** Trimmed and in lower case. */
  query: string
  /** The key of the project to highlight. */
  selected?: string | null
  /** The open session. */
  active?: { projectKey: string; sessionId: string }
}

export function ProjectTree({ sidebar, projects, query, selected, active }: ProjectTreeProps) {
  // One dialog serves all projects. The setter keeps its identity between renders, so passing it
  // as `onEdit` doesn't make the memoized projects render again.
  const [edited, setEdited] = useState<SidebarProjectEntry>()
  const isRead = useStore(sidebar.projects, state => state.isRead)
  // Archived projects are dropped before the list is shown bit by bit, so they take no place in
  // it.
  const shown = useGradualList(projects.filter(project => !project.archived))
  return (
    <section aria-label="项目列表">
      {shown.length === 0 && <p className="vrd-sidebar-note">{isRead ? '暂无项目' : '正在读取项目…'}</p>}
      {shown.map(project => (
        <ProjectTreeSessions
          key={project.key}
          sidebar={sidebar}
          project={project}
          query={query}
          selected={project.key === selected}
          activeSessionId={project.key === active?.projectKey ? active.sessionId : undefined}
          onEdit={setEdited}
        />
      ))}
      {query && shown.length > 0 && <p className="vrd-sidebar-note vrd-nothing-found">没有匹配的项目或会话</p>}
      {edited && (
        <EditProjectDialog
          project={edited}
          onSave={(project, fields) => sidebar.saveProject(project, fields)}
          onClose={() => setEdited(undefined)}
        />
      )}
    </section>
  )
}
