/*
 * Puts together the sidebar of the workspace page: a header or search box, one line for errors,
 * the scrolling list and the switch to the recycle bin. All parts share one ColumnStore, made here
 * for the page; they read their state from it and send clicks back to it. The header follows the
 * store directly, so typed text shows at once, while the list gets the view and the query
 * deferred. Tree turns what the page has open into the highlighted project and the active session
 * of the project tree.
 */
import { useDeferredValue } from 'react'
import { projectKeyOf } from '../../../common/projects/index.ts'
import { useOwnedStore, useStore, windowNavigation } from '../../base/index.ts'
import { CloudRefreshButton } from '../../remote/index.ts'
import { Button, IconButton } from '../../ui/index.ts'
import { hidesPageNotice } from '../page/workspace-layout.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { ColumnStore } from './column-store.ts'
import { ProjectScroll } from './project-scroll.tsx'
import { ProjectTree } from './project-tree.tsx'
import { RecycleBin } from './recycle-bin.tsx'
import { ProjectSearchBox, RecycleBinToggle, SidebarFrame } from './sidebar-frame.tsx'
import { sidebarPreferencesOf } from './sidebar-preferences-store.ts'
import { useSearchButtonFocus } from './use-search-button-focus.ts'

export function ProjectSessionColumn({ page, host }: { page: WorkspaceStore; host: Element }) {
  // The preferences are those of the page's account revision, and the same object goes to the
  // column and, through it, to ProjectScroll.
  const column = useOwnedStore(() => {
    const preferences = sidebarPreferencesOf(page.accountRevision)
    return new ColumnStore({ page, preferences, router: windowNavigation.router })
  })
  // Both redraw every project, which must not hold up the next key.
  const { view, query } = useDeferredValue(
    useStore(column, ({ view, search }) => ({ view, query: search?.query ?? '' })),
  )
  // View and query come from one deferred value, so the list and its scroller change together: a
  // recycle bin never gets the scroll position kept for the projects.
  return (
    <SidebarFrame host={host}>
      <ColumnHeader column={column} />
      <ColumnError column={column} />
      <ProjectScroll preferences={column.preferences} view={view} filtered={query !== ''}>
        {view === 'recycle' ? <RecycleBin column={column} query={query} /> : <Tree column={column} query={query} />}
      </ProjectScroll>
      <RecycleBinToggle active={view === 'recycle'} onOpen={() => column.switchView()} />
    </SidebarFrame>
  )
}

function ColumnHeader({ column }: { column: ColumnStore }) {
  const { view, search, refreshing } = useStore(column)
  // This hook has to stay above the early return for the search box, since React needs the same
  // hooks in each render.
  const searchButton = useSearchButtonFocus(search !== null)
  if (search) {
    return (
      <ProjectSearchBox
        key={search.scope?.key}
        label={search.scope ? `搜索「${search.scope.name || '项目'}」` : '搜索项目与会话'}
        placeholder="项目或会话名称…"
        closeLabel="清除会话搜索"
        value={search.text}
        onChange={text => column.type(text)}
        onClose={() => column.closeSearch()}
      />
    )
  }
  return (
    <header className="vrd-row-heading">
      <span>{view === 'recycle' ? '回收站' : '项目'}</span>
      {view === 'recycle' && (
        <IconButton icon="ArrowLeft" iconSize={14} label="返回项目" onClick={() => column.switchView()} />
      )}
      <IconButton
        ref={searchButton}
        icon="Search"
        iconSize={14}
        label="搜索项目与会话"
        onClick={() => column.openSearch()}
      />
      <CloudRefreshButton refreshing={refreshing} onRefresh={() => column.refresh()} />
      <IconButton icon="Plus" iconSize={14} label="新建项目" onClick={() => column.page.projectDialogs.startNew()} />
    </header>
  )
}

/**
 * Shows one message at a time, the first that isn't empty: computers, cloud operation, page,
 * preferences, then action. The button is the same for all of them, and the column's store decides
 * what is tried again.
 */
function ColumnError({ column }: { column: ColumnStore }) {
  const preferencesError = useStore(column.preferences, state => state.error)
  const { page } = column
  const pictureError = useStore(column.projects.computers, state => state.error)
  const operationError = useStore(page.cloudOperations, state => state.error)
  const tellsForPage = useStore(page, hidesPageNotice)
  // The workbench error is told here only while hidesPageNotice holds for the page. Otherwise it
  // counts as empty, and the next source gets its turn.
  const pageError = useStore(page.workbench, ({ error }) => (tellsForPage ? error : ''))
  const actionError = useStore(column, state => state.actionError)
  // The last one only says that something failed, where the page's own error says what.
  const error = pictureError || operationError || pageError || preferencesError || actionError
  if (!error) return null
  return (
    <p role="alert" className="vrd-sidebar-note" data-failed>
      <span>{error}</span>
      <Button size="sm" variant="ghost" onClick={() => column.retry()}>
        重试
      </Button>
    </p>
  )
}

function Tree({ column, query }: { column: ColumnStore; query: string }) {
  const { page } = column
  const { entries } = useStore(column.projects)
  const manager = useStore(page, state => state.manager)
  const cloudTarget = useStore(page, state => state.cloudTarget)
  const local = useStore(page.workbench, ({ view }) => ({
    projectId: view?.projectId,
    // An archived one isn't in the tree, which would read all its pages in search of it.
    sessionId: view?.archived ? null : view?.sessionId,
  }))
  // The cloud target replaces the local pair as a whole, so a target without a session doesn't
  // borrow the local session's id.
  const { projectId, sessionId } = cloudTarget ?? local
  // Without a cloud target the computer is undefined, and the key is made for the project id
  // alone. With no project open there is no key either.
  const projectKey = projectId && projectKeyOf(projectId, cloudTarget?.computerId)
  // An open manager decides the highlight by itself. `active` still follows the open session,
  // which keeps that project's sessions drawn even out of view.
  return (
    <ProjectTree
      sidebar={column}
      projects={entries}
      query={query}
      selected={manager ? manager.projectKey : projectKey}
      active={projectKey && sessionId ? { projectKey, sessionId } : undefined}
    />
  )
}
