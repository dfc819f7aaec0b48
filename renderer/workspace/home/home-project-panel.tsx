/*
 * Lets the user pick the project and the permission for the next task. A pick goes to the home
 * store, and the trigger's text comes back from that store's state, so the menus hold no choice of
 * their own. Session counts come from a separate store that is read when the project menu opens;
 * while they are slow or missing, only the detail text of a project changes and it can still be
 * chosen.
 */
import { type ComponentProps, type ReactNode, useEffect, useState } from 'react'
import { lastSegment } from '../../../lib/pure/text/last-segment.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { localPermissionModes } from '../../composer/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { FloatingMenu, Icon, type IconName } from '../../ui/index.ts'
import { isLocked } from './home-state.ts'
import type { HomeStore } from './home-store.ts'
import { menuArrowNavigation, panelClass } from './menu-arrow-navigation.ts'
import { ProjectSummariesStore, sessionCountLabel } from './project-summaries.ts'

export function HomeProjectPanel({ home, revision }: { home: HomeStore; revision: number }) {
  // HTML disables the buttons inside a disabled fieldset, so neither menu is told of the lock
  // itself.
  const locked = useStore(home, state => isLocked(state) || !state.loaded)
  return (
    <fieldset
      className="vrd-home-context"
      aria-label="任务项目和权限"
      disabled={locked}
      onKeyDown={menuArrowNavigation}
    >
      <ProjectMenu home={home} revision={revision} />
      <PermissionMenu home={home} />
    </fieldset>
  )
}

function ProjectMenu({ home, revision }: { home: HomeStore; revision: number }) {
  const { translate } = useMessages('shell')
  const { projects, projectId, newProjectPath } = useStore(home, ({ projects, projectId, newProjectPath }) => ({
    projects,
    projectId,
    newProjectPath,
  }))
  const counts = useOwnedStore(() => new ProjectSummariesStore(window.desktop, revision))
  const { summaries, failed } = useStore(counts)
  const [open, setOpen] = useState(false)
  useEffect(() => {
    // Counts are read anew at each opening, and again if the projects change while the menu is
    // open. Without projects there is nothing to count.
    if (open && projects.length > 0) void counts.reload()
  }, [open, projects, counts])

  const label = translate('home.context.choose')
  // A known project gives its name. With no project and the folder /projects/rna-seq the name is
  // rna-seq, and with neither it is the label. An empty segment must fall through to the label
  // too, which a nullish check would not allow.
  const name = projects.find(({ id }) => id === projectId)?.name ?? (lastSegment(newProjectPath ?? '') || label)
  // Used only for a project without a summary. A summary that is already there is still shown
  // after a failed read.
  const noCount = failed ? '会话统计暂不可用' : '正在读取会话…'
  // The projects are sorted on a copy, latest update first, because the array belongs to the
  // store's state.
  return (
    <ContextMenu
      label={label}
      icon="Folder"
      subject={translate('home.context.project')}
      value={name}
      onOpenChange={setOpen}
    >
      {newProjectPath && (
        <>
          <div className="vrd-menu-label">已选文件夹</div>
          <Entry icon="FolderOpen" name={name} detail="待创建项目" current />
        </>
      )}
      <div className="vrd-menu-label">最近项目</div>
      {projects
        .toSorted((a, b) => b.updatedAt - a.updatedAt)
        .map(({ id, name }) => (
          <Entry
            key={id}
            icon="Folder"
            name={name}
            detail={summaries[id] ? sessionCountLabel(summaries[id]) : noCount}
            current={id === projectId}
            onClick={() => home.chooseProject(id)}
          />
        ))}
      <Entry icon="Plus" name="新建项目" onClick={() => home.actions.newProject()} />
    </ContextMenu>
  )
}

function PermissionMenu({ home }: { home: HomeStore }) {
  const { translate } = useMessages('shell')
  const permission = useStore(home, state => state.permission)
  const label = translate('home.context.permission')
  // The permission is part of the message key, so a further mode needs its own message under
  // home.context as well as an entry in the list.
  return (
    <ContextMenu label={label} icon="Shield" subject={label} value={translate(`home.context.${permission}`)}>
      {localPermissionModes.map(({ value, name, description }) => (
        <Entry
          key={value}
          name={name}
          detail={description}
          current={value === permission}
          onClick={() => home.choosePermission(value)}
        />
      ))}
    </ContextMenu>
  )
}

interface ContextMenuProps {
  label: string
  icon: IconName
  subject: string
  value: string
  onOpenChange?: (open: boolean) => void
  children: ReactNode
}

/**
 * Icon, subject and value make up the trigger. The rest, with the label, the children and the open
 * callback, passes to the floating menu.
 */
function ContextMenu({ icon, subject, value, ...menu }: ContextMenuProps) {
  const trigger = (
    <>
      <Icon name={icon} size={14} />
      <span>
        {subject} · <b>{value}</b>
      </span>
      <Icon name="ChevronDown" size={14} />
    </>
  )
  return <FloatingMenu className={panelClass} placement="above-start" trigger={trigger} {...menu} />
}

interface EntryProps extends ComponentProps<'button'> {
  icon?: IconName
  /**
   * Taken out before the other attributes are spread, so it becomes visible text and not the
   * button's HTML name.
   */
  name: string
  detail?: string
  current?: boolean
}

/**
 * An entry that is not current leaves out aria-current altogether. The check icon is rendered
 * either way. Attributes are spread last, so a caller's value would replace the type or class set
 * here.
 */
function Entry({ icon, name, detail, current, ...attributes }: EntryProps) {
  return (
    <button type="button" className="vrd-menu-item" aria-current={current || undefined} {...attributes}>
      {icon && <Icon name={icon} />}
      <span>
        <b>{name}</b>
        {detail && <small>{detail}</small>}
      </span>
      <Icon name="Check" size={14} className="vrd-home-check" />
    </button>
  )
}
