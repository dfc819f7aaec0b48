/*
 * Draws the project sidebar for pages that have no workspace store of their own. The list comes
 * from a QuickSidebarStore made here, and opening, creating or going to the recycle bin is handed
 * to that store, which turns it into a request to the workspace page. The search is local to this
 * component: its text filters the tree and is gone when the box closes or the sidebar is
 * unmounted.
 */
import { useDeferredValue, useState } from 'react'
import { useGuardedNavigate, useOwnedStore, useStore } from '../../base/index.ts'
import { CloudRefreshButton } from '../../remote/index.ts'
import { IconButton } from '../../ui/index.ts'
import { queryOf } from '../projects/project-entries.ts'
import { ProjectScroll } from './project-scroll.tsx'
import { ProjectTree } from './project-tree.tsx'
import { QuickSidebarStore } from './quick-sidebar-store.ts'
import { ProjectSearchBox, RecycleBinToggle, SidebarFrame } from './sidebar-frame.tsx'
import { sidebarPreferencesOf } from './sidebar-preferences-store.ts'
import { useSearchButtonFocus } from './use-search-button-focus.ts'

/** It belongs to one account: the frame around it is made anew for each. */
export function ProjectSessionSidebar({ revision, host }: { revision: number; host: Element }) {
  const navigate = useGuardedNavigate()
  // The same revision picks the preferences and is given to the store, so that both belong to one
  // account.
  const sidebar = useOwnedStore(
    () =>
      new QuickSidebarStore({
        desktop: window.desktop,
        revision,
        navigate,
        preferences: sidebarPreferencesOf(revision),
      }),
  )
  const { error: localError, refreshing } = useStore(sidebar)
  // The sidebar's own read error comes first; the error of the cloud computers shows only when
  // that one is empty.
  const error = useStore(sidebar.projects.computers, cloud => localError || cloud.error)
  const { entries } = useStore(sidebar.projects)
  // Null while the search is closed.
  const [text, setText] = useState<string | null>(null)
  // A closed search and an empty box both give the empty query, so opening the box doesn't yet
  // filter the list or stop its scroll position from being kept.
  const query = useDeferredValue(queryOf(text ?? ''))
  const searchButton = useSearchButtonFocus(text !== null)

  return (
    <SidebarFrame host={host}>
      {text === null ? (
        <header className="vrd-row-heading">
          <span>项目</span>
          <IconButton ref={searchButton} icon="Search" iconSize={14} label="搜索项目" onClick={() => setText('')} />
          <CloudRefreshButton refreshing={refreshing} onRefresh={() => sidebar.refresh()} />
          <IconButton icon="Plus" iconSize={14} label="新建项目" onClick={() => sidebar.request({ create: true })} />
        </header>
      ) : (
        <ProjectSearchBox
          label="搜索项目名称"
          placeholder="搜索项目…"
          closeLabel="清除项目搜索"
          value={text}
          onChange={setText}
          onClose={() => setText(null)}
        />
      )}
      {error && (
        <p role="status" className="vrd-sidebar-note" data-failed>
          {error}
        </p>
      )}
      <ProjectScroll preferences={sidebar.preferences} view="projects" filtered={query !== ''}>
        <ProjectTree sidebar={sidebar} projects={entries} query={query} />
      </ProjectScroll>
      <RecycleBinToggle onOpen={() => sidebar.request({ recycle: true })} />
    </SidebarFrame>
  )
}
