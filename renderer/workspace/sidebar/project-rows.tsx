/*
 * Draws one project's section of the recycle bin: a heading that folds and, under it, the archived
 * sessions. ProjectRows works out the folding, the search and the page scope and asks for the page
 * to be read; ArchivedSessions then takes the page of that same scope and draws a row for each
 * session. The folding and the length of the list are kept in the preferences store, so a click
 * comes back as a new render. Away from the view nothing is drawn, but the section still tells
 * useRowsNearView how many rows it stands for.
 */
import { memo } from 'react'
import { type SessionRow, withStaleStatus } from '../../../common/workbench/index.ts'
import { PinnedMark, SessionMenu, useStore } from '../../base/index.ts'
import { relativeTime } from '../../timeline/index.ts'
import { Button, FloatingMenu, Icon, RowButton } from '../../ui/index.ts'
import { cloudTargetOf, isReachable } from '../projects/cloud-projects.ts'
import { type SidebarProjectEntry, scopeOf } from '../projects/project-entries.ts'
import type { PageScope } from '../projects/read-session-page.ts'
import { usePageOutline, useSessionPage, useWantedPage } from '../projects/use-session-page.ts'
import type { ColumnStore } from './column-store.ts'
import { ListNearView, Sentinel, useRowsNearView } from './near-view.tsx'
import { ProjectIcon } from './project-icon.tsx'
import { RecycleProjectMenu } from './recycle-project-menu.tsx'
import { SessionEntry, SessionListNote } from './session-entry.tsx'
import { useFolding } from './use-folding.ts'

interface OfProject {
  column: ColumnStore
  project: SidebarProjectEntry
}

/**
 * The length of a list until its button or a query asks for all of it.
 */
const rowsAtFirst = 5

/**
 * The prefix keeps these flags apart from those of the project tree, which folds under the bare
 * project key.
 */
const preferenceKeyOf = ({ key }: SidebarProjectEntry) => `recycle:${key}`

/** A project's archived sessions. */
export const ProjectRows = memo(function ProjectRows({ column, project, query }: OfProject & { query: string }) {
  const { preferences, projects } = column
  const key = preferenceKeyOf(project)
  const { expanded, toggle } = useFolding(preferences, { key, query, collapsedAtFirst: false })
  // A query shows every match that has been read, whatever the stored flag says, and leaves the
  // flag as it was.
  const showsAll = useStore(preferences, ({ value }) => value.expanded[key] === true) || query !== ''
  // Set only while the open local session is archived and in this project. It also makes the list
  // wanted when it is out of view.
  const localId = useStore(column.page.workbench, ({ view }) =>
    view?.archived && view.projectId === project.id ? view.sessionId : null,
  )
  // An open cloud target wins over the local view even if it names no session; then no row is
  // marked as current.
  const openId = useStore(column.page, ({ cloudTarget }) => (cloudTarget ? (cloudTarget.sessionId ?? null) : localId))
  // A project whose own name matches lists all its archived sessions. For the query "note", a
  // project "Notes" searches for '' and a project "Work" searches its sessions for "note".
  const search = project.name.toLowerCase().includes(query) ? '' : query
  const scope = scopeOf(project, true, search)
  const { count, isEmpty } = usePageOutline(projects.catalog, scope)
  const shownCount = showsAll ? count : Math.min(count, rowsAtFirst)
  // The heading is one row, and an open list counts at least one more, for the note it shows when
  // empty. With 12 sessions cut to the first five that makes 1 + 5 = 6 rows, with no sessions 1 +
  // 1 = 2, and folded 1.
  const { isNear, holder } = useRowsNearView<HTMLElement>(1 + (expanded ? shownCount || 1 : 0))
  useWantedPage(projects.catalog, scope, expanded && (isNear || query !== '' || localId !== null))

  return (
    <section {...holder} aria-label={`项目 ${project.name}`} hidden={search !== '' && isEmpty}>
      {isNear && (
        <div className="vrd-sidebar-row">
          <RowButton
            mark={<ProjectIcon project={project} open={expanded} />}
            title={`${project.name} · ${project.subtitle}（点击${expanded ? '收起' : '展开'}）`}
            aria-expanded={expanded}
            onClick={toggle}
          >
            {project.name}
          </RowButton>
          <span className="vrd-sidebar-actions">
            <RecycleProjectMenu column={column} project={project} scope={scope} />
          </span>
        </div>
      )}
      {isNear && expanded && (
        <ArchivedSessions
          column={column}
          project={project}
          query={query}
          scope={scope}
          showsAll={showsAll}
          openId={openId}
        />
      )}
    </section>
  )
})

interface ArchivedSessionsProps extends OfProject {
  query: string
  scope: PageScope
  showsAll: boolean
  openId: string | null
}

/**
 * The button appears when there is something past the first five: 5 sessions and no further page
 * give none, 6 sessions do. It writes the same flag that ProjectRows reads for `showsAll`. The
 * Sentinel has the number of sessions as its key, so a page that adds some mounts a fresh one,
 * which can report being near again.
 */
function ArchivedSessions({ column, project, query, scope, showsAll, openId }: ArchivedSessionsProps) {
  const page = useSessionPage(column.projects.catalog, scope)
  const { sessions, hasMore } = page
  return (
    <div className="vrd-project-sessions">
      <ListNearView items={showsAll ? sessions : sessions.slice(0, rowsAtFirst)}>
        {session => (
          <ArchivedSession
            key={session.id}
            column={column}
            project={project}
            listed={session}
            stale={page.hasStaleStatuses}
            current={session.id === openId}
          />
        )}
      </ListNearView>
      <SessionListNote page={page} emptyText={query ? '未找到匹配会话' : '暂无归档会话'} />
      {!query && (hasMore || sessions.length > rowsAtFirst) && (
        <Button
          size="sm"
          variant="ghost"
          onClick={() => column.preferences.setFlag('expanded', preferenceKeyOf(project), !showsAll)}
        >
          {showsAll ? '收起' : '展开显示'}
        </Button>
      )}
      {showsAll && hasMore && (
        <div className="vrd-sidebar-note">
          {page.loading ? '正在加载…' : '继续滚动加载'}
          {page.mayReadMore && <Sentinel key={sessions.length} marginPx={40} onNear={page.readMore} />}
        </div>
      )}
    </div>
  )
}

const ArchivedSession = memo(function ArchivedSession(
  props: OfProject & { listed: SessionRow; stale: boolean; current: boolean },
) {
  const { column, project, listed, stale, current } = props
  const { id } = listed
  const projectId = project.id
  // The page's view is newer than the list.
  const newer = useStore(column.page.workbench, ({ view }) =>
    view?.projectId === projectId ? view.sessions.find(session => session.id === id) : undefined,
  )
  // Fields of the open view replace the listed ones, and without a match nothing is added. Pinning
  // therefore toggles the newer state, not the one the list was read with.
  const session = { ...listed, ...newer }
  const extras = {
    onPin: () => column.perform({ kind: 'sessionPin', id, projectId, pinned: !session.pinned }),
    onDismissFailure: () => column.perform({ kind: 'sessionDismissFailure', id, projectId }),
  }
  // Only the entry is given the stale status; the facts and the menus work with the session as it
  // is.
  return (
    <div className="vrd-sidebar-row">
      <SessionEntry
        session={stale ? withStaleStatus(session) : session}
        current={current}
        value={<SessionFacts column={column} session={session} />}
        onOpen={() => column.open(project, { session })}
      />
      <span className="vrd-sidebar-actions">
        {project.cloud ? (
          <CloudSessionMenu column={column} project={project} session={session} />
        ) : (
          <SessionMenu projectId={projectId} session={session} extras={extras} />
        )}
      </span>
    </div>
  )
})

/**
 * Local work and a cloud operation each disable the item, and so does a project that can't be
 * reached. Without a target the click does nothing.
 */
function CloudSessionMenu({ column: { page }, project, session }: OfProject & { session: SessionRow }) {
  const operating = useStore(page.cloudOperations, state => state.busy)
  const busy = useStore(page.workbench, state => state.busy)
  const target = cloudTargetOf(project, session.id)
  return (
    <FloatingMenu label={`管理会话 ${session.name}`} trigger={<Icon name="Ellipsis" />}>
      <button
        type="button"
        className="vrd-menu-item"
        disabled={busy || operating || !isReachable(project)}
        onClick={() => target && page.cloudOperations.run(target, 'session.restore')}
      >
        恢复会话
      </button>
    </FloatingMenu>
  )
}

function SessionFacts({ column, session }: { column: ColumnStore; session: SessionRow }) {
  // The present time comes from the column's store, so the relative times move on together when it
  // changes, with no timer in each row.
  const now = useStore(column, state => state.now)
  // `updatedAt` is in seconds and Date takes milliseconds: 1700000000 becomes 1700000000000.
  const updatedAtMs = session.updatedAt * 1000
  const tabs = `已打开 ${session.browserTabCount} 个网页`
  return (
    <>
      {Boolean(session.browserTabCount) && (
        <span role="img" className="vrd-session-tabs" aria-label={tabs} title={tabs}>
          <Icon name="Globe" size={14} />
          {session.browserTabCount}
        </span>
      )}
      <time title={new Date(updatedAtMs).toLocaleString('zh-CN', { hour12: false })}>
        {relativeTime(updatedAtMs, now)}
      </time>
      {session.pinned && <PinnedMark />}
    </>
  )
}
