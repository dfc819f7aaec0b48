/*
 * Draws one project of the tree with its current sessions, and decides when they are read.
 * ProjectTreeSessions combines the stored folding, the query and the nearness to the view into two
 * answers: whether to draw, and whether the page is wanted. Sessions draws the page for the same
 * scope and reads on, either when its end comes near or until the active session is found.
 * Headings and rows send what is clicked to the shared Sidebar, so the same tree serves each kind
 * of sidebar.
 */
import { memo, useEffect } from 'react'
import { type SessionRow, withStaleStatus } from '../../../common/workbench/index.ts'
import { PinnedMark, SessionMenu, SessionPinMenu, useStore } from '../../base/index.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  IconButton,
  RowButton,
} from '../../ui/index.ts'
import { matchesProject, type SidebarProjectEntry, scopeOf } from '../projects/project-entries.ts'
import type { PageScope } from '../projects/read-session-page.ts'
import { usePageOutline, useSessionPage, useWantedPage } from '../projects/use-session-page.ts'
import { ListNearView, Sentinel, useRowsNearView } from './near-view.tsx'
import { ProjectIcon } from './project-icon.tsx'
import { SessionEntry, SessionListNote, sessionNameOf } from './session-entry.tsx'
import type { Sidebar } from './sidebar.ts'
import { useFolding } from './use-folding.ts'

interface OfProject {
  sidebar: Sidebar
  project: SidebarProjectEntry
}

/**
 * `activeSessionId` is set only for the project that holds the open session, and `selected` only
 * marks the heading; the two can fall on different projects.
 */
interface GroupProps extends OfProject {
  query: string
  selected: boolean
  activeSessionId: string | undefined
  onEdit: (project: SidebarProjectEntry) => void
}

/** One project of the tree, with its sessions folded under it. */
export const ProjectTreeSessions = memo(function ProjectTreeSessions(props: GroupProps) {
  const { sidebar, project, query, activeSessionId } = props
  const { preferences, projects } = sidebar
  // Until the preferences are ready the stored folding isn't known, so no list is asked for.
  const ready = useStore(preferences, state => state.ready)
  const { expanded, toggle } = useFolding(preferences, { key: project.key, query, collapsedAtFirst: true })
  // If the project itself matches, its sessions aren't filtered. Otherwise the query goes into the
  // scope, and the section is hidden once that search is known to be empty.
  const search = matchesProject(project, query) ? '' : query
  const scope = scopeOf(project, false, search)
  const { isKnown, count, isEmpty } = usePageOutline(projects.catalog, scope)
  // One row for the heading, and for an open list the sessions or one row for the note. 30
  // sessions make 31 rows, none make 2, and a folded project makes 1.
  const { isNear, holder } = useRowsNearView<HTMLElement>(1 + (expanded ? count || 1 : 0))
  // The project of the open session is drawn wherever it stands, because Sessions has to be
  // mounted to read on until that session is listed.
  const isDrawn = isNear || activeSessionId !== undefined
  // Out of sight a list is read once, for its length. Otherwise each change would read hundreds of them.
  useWantedPage(projects.catalog, scope, ready && (query !== '' || (expanded && (isDrawn || !isKnown))))

  return (
    <section {...holder} aria-label={`项目 ${project.name}`} hidden={search !== '' && isEmpty}>
      {isDrawn && <Heading {...props} expanded={expanded} onToggle={toggle} />}
      {isDrawn && expanded && <Sessions {...props} scope={scope} />}
    </section>
  )
})

function Sessions({ sidebar, project, query, activeSessionId, scope }: GroupProps & { scope: PageScope }) {
  const page = useSessionPage(sidebar.projects.catalog, scope)
  const { sessions, mayReadMore } = page
  // False as well when this project has no active session, so that other projects don't read on by
  // themselves.
  const lacksActive = activeSessionId !== undefined && !sessions.some(({ id }) => id === activeSessionId)
  // Without a dependency list this runs after each render, so every page that arrives leads to
  // another check. If pages held 50 sessions, one in 120th place would take three of them. It
  // stops when the session is listed or `mayReadMore` is false, and it doesn't run on during a
  // search, where the session may not match at all.
  useEffect(() => {
    if (lacksActive && !query && mayReadMore) page.readMore()
  })

  return (
    <div className="vrd-project-sessions">
      <ListNearView items={sessions}>
        {session => (
          <TreeSession
            key={session.id}
            sidebar={sidebar}
            project={project}
            session={session}
            stale={page.hasStaleStatuses}
            current={session.id === activeSessionId}
          />
        )}
      </ListNearView>
      <SessionListNote page={page} emptyText={query ? '没有匹配的会话' : '暂无会话'} />
      {page.hasMore && (
        <div role="status" aria-label="滚动加载更多会话">
          {mayReadMore && <Sentinel key={sessions.length} marginPx={100} onNear={page.readMore} />}
        </div>
      )}
    </div>
  )
}

function Heading(props: GroupProps & { expanded: boolean; onToggle: () => void }) {
  const { sidebar, project, selected, expanded, onToggle, onEdit } = props
  const { name } = project
  // The button and the first menu item share this, so both start a session in the same way.
  const startSession = () => sidebar.open(project, { newTopic: true })
  return (
    <div className="vrd-sidebar-row vrd-project-heading">
      <IconButton
        className="vrd-project-twist"
        icon={expanded ? 'ChevronDown' : 'ChevronRight'}
        iconSize={14}
        label={`${expanded ? '收起' : '展开'}「${name}」的会话`}
        aria-expanded={expanded}
        onClick={onToggle}
      />
      <RowButton
        mark={<ProjectIcon project={project} open={expanded} />}
        value={project.pinned && '★'}
        title={`${name} · ${project.subtitle}`}
        current={selected}
        onClick={onToggle}
      >
        {name}
      </RowButton>
      <span className="vrd-sidebar-actions">
        <IconButton
          icon="SquarePen"
          iconSize={14}
          label={`在「${name}」中新建会话`}
          title="新建会话"
          onClick={startSession}
        />
        <DropdownMenu>
          <DropdownMenuTrigger render={<IconButton icon="Ellipsis" label={`更多 · ${name}`} title="更多" />} />
          <DropdownMenuContent align="end">
            <DropdownMenuItem onClick={startSession}>新建会话</DropdownMenuItem>
            <DropdownMenuItem onClick={() => sidebar.open(project, { files: true })}>项目文件</DropdownMenuItem>
            <DropdownMenuItem onClick={() => onEdit(project)}>编辑信息</DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      </span>
    </div>
  )
}

const TreeSession = memo(function TreeSession(
  props: OfProject & { session: SessionRow; stale: boolean; current: boolean },
) {
  const { sidebar, project, session, stale, current } = props
  // The entry and its pin menu open the session by the same function.
  const open = () => sidebar.open(project, { session })
  // What a pin needs to find and describe the session without this list. For a project that isn't
  // in the cloud the computer is undefined and the place reads as local.
  const pin = {
    target: { sessionId: session.id, projectId: project.id, computerId: project.cloud?.computer.id },
    title: sessionNameOf(session),
    projectName: project.name,
    location: project.cloud ? project.subtitle : '本地',
  }
  // The pin menu surrounds the entry for local and cloud sessions alike, while the menu of actions
  // is there only for local projects.
  return (
    <div className="vrd-sidebar-row">
      <SessionPinMenu revision={sidebar.projects.revision} pin={pin} onOpen={open}>
        <SessionEntry
          session={stale ? withStaleStatus(session) : session}
          current={current}
          value={session.pinned && <PinnedMark />}
          onOpen={open}
        />
      </SessionPinMenu>
      {project.local && (
        <span className="vrd-sidebar-actions">
          <SessionMenu projectId={project.id} session={session} />
        </span>
      )}
    </div>
  )
})
