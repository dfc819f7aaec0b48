/*
 * Draws the floating menu of one project entry: a header with name, pin button, session count and
 * folder, and below it the actions. `local` decides whether the pin button and folder paths
 * appear, `cloud` which actions follow the search. The menu keeps no state of its own: project
 * changes go out through `column`, and the count comes from the session page read for `scope`.
 */
import { useStore } from '../../base/index.ts'
import { FloatingMenu, Icon, IconButton } from '../../ui/index.ts'
import { type SidebarProjectEntry, sessionCountOf } from '../projects/project-entries.ts'
import type { PageScope } from '../projects/read-session-page.ts'
import { useSessionPage } from '../projects/use-session-page.ts'
import type { ColumnStore } from './column-store.ts'

interface RecycleProjectMenuProps {
  column: ColumnStore
  project: SidebarProjectEntry
  /**
   * The label always speaks of archived sessions, so the caller must pass a scope that covers just
   * those, or the count is wrong.
   */
  scope: PageScope
}

export function RecycleProjectMenu({ column, project, scope }: RecycleProjectMenuProps) {
  const { id, name, pinned, local, cloud } = project
  const { data: sessions } = useSessionPage(column.projects.catalog, scope)
  const busy = useStore(column.page.workbench, state => state.busy)
  // Without a third argument an item is disabled while the workbench is busy, as editing, moving
  // and archiving are. Search and computer settings pass false and stay usable.
  const item = (label: string, action: () => unknown, disabled = busy) => (
    <button type="button" className="vrd-menu-item" disabled={disabled} onClick={action}>
      {label}
    </button>
  )

  return (
    <FloatingMenu label={`管理项目 ${name}`} trigger={<Icon name="Ellipsis" />} className="vrd-recycle-project-menu">
      <header>
        <b>{name}</b>
        {local && (
          <IconButton
            icon="Pin"
            label={pinned ? '取消置顶项目' : '置顶项目'}
            aria-pressed={pinned}
            disabled={busy}
            onClick={() => column.perform({ kind: 'projectUpdate', id, pinned: !pinned })}
          />
        )}
        <small>{sessionCountOf(sessions)} 个归档会话</small>
        <small>
          <Icon name={cloud ? 'Monitor' : 'FolderOpen'} size={14} />
          {local?.roots[0]?.path ?? project.subtitle}
          {local && local.roots.length > 1 && ` 等 ${local.roots.length} 个目录`}
        </small>
      </header>
      <hr className="vrd-menu-separator" />
      {item('搜索此项目会话', () => column.openSearch(project), false)}
      {cloud ? (
        item('云端电脑设置', () => column.page.moves.openComputers(cloud.computer.id), false)
      ) : (
        <>
          {item('编辑项目', () => column.page.projectDialogs.startRename(project))}
          {item('移到最前', () => column.moveToFront(project))}
          {item('归档项目', () => column.perform({ kind: 'projectUpdate', id, archived: true }))}
        </>
      )}
    </FloatingMenu>
  )
}
