/*
 * Draws the recycle bin: archived projects with a way to restore the local ones, then the archived
 * sessions of the projects still in use. RecycleBin splits the column's entries in two and hands
 * the second group to ProjectRows, which does its own reading and searching. Restoring is sent to
 * the column's store, and the entry changes group when the project list says it is no longer
 * archived.
 */
import { useStore } from '../../base/index.ts'
import { IconButton } from '../../ui/index.ts'
import type { SidebarProjectEntry } from '../projects/project-entries.ts'
import { useGradualList } from '../projects/use-gradual-list.ts'
import type { ColumnStore } from './column-store.ts'
import { ProjectIcon } from './project-icon.tsx'
import { ProjectRows } from './project-rows.tsx'

/** The archived projects, then the archived sessions of every other project. */
export function RecycleBin({ column, query }: { column: ColumnStore; query: string }) {
  const entries = useGradualList(useStore(column.projects).entries)
  // ProjectRows waits for the preferences, as its lists would otherwise be drawn before the stored
  // folding is known. Archived projects have no folding and don't wait.
  const ready = useStore(column.preferences, state => state.ready)
  const scopeKey = useStore(column, ({ search }) => search?.scope?.key)
  // Tells an empty list from one that hasn't been read: without a view the note says that reading
  // goes on.
  const hasView = useStore(column.page.workbench, ({ view }) => view !== null)
  if (entries.length === 0) return <p className="vrd-sidebar-note">{hasView ? '暂无项目' : '正在读取项目…'}</p>

  const archived = entries.filter(project => project.archived)
  // A search limited to one project leaves only that one here; without a scope all of them stay.
  // The query itself is applied in ProjectRows.
  const others = entries.filter(({ archived, key }) => !archived && (!scopeKey || key === scopeKey))
  return (
    <>
      {archived.length > 0 && <ArchivedProjects column={column} projects={archived} />}
      {ready &&
        others.map(project => <ProjectRows key={project.key} column={column} project={project} query={query} />)}
    </>
  )
}

/**
 * Only local projects get the button. It is disabled while the workbench is busy, so no second
 * change is started from here in the meantime.
 */
function ArchivedProjects({ column, projects }: { column: ColumnStore; projects: SidebarProjectEntry[] }) {
  const busy = useStore(column.page.workbench, state => state.busy)
  return (
    <section className="vrd-archived-projects" aria-label="已归档项目">
      <p className="vrd-sidebar-note">已归档项目</p>
      {projects.map(project => (
        <div key={project.key} className="vrd-row">
          <span className="vrd-row-mark">
            <ProjectIcon project={project} />
          </span>
          <span className="vrd-row-text" title={project.subtitle}>
            {project.name}
          </span>
          {project.local && (
            <span className="vrd-row-value">
              本地
              <IconButton
                icon="RotateCcw"
                iconSize={14}
                label="恢复项目"
                disabled={busy}
                onClick={() => column.perform({ kind: 'projectUpdate', id: project.id, archived: false })}
              />
            </span>
          )}
        </div>
      ))}
    </section>
  )
}
