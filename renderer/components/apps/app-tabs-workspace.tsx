/*
 * Shows the apps as tabs of one workspace. A store holds which tabs are open, which one is active
 * and which pages are mounted; the strip, the grid and the app panels read it or send it commands.
 * Reading the layout waits until the workspace is visible, and an open request from the host is
 * handed over only once the layout has loaded. Each open tab has its own panel in the document, so
 * switching tabs changes only which panel is hidden.
 */
import { useCallback, useEffect, useEffectEvent, useId, useSyncExternalStore } from 'react'
import { isProjectArchived } from '../../../common/projects/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import { type AppGuard, registerLeaveGuard, useOwnedStore, useStore } from '../../base/index.ts'
import { EmptyState, IconButton, Notice } from '../../ui/index.ts'
import { type AppContext, type AppDefinition, type AppOpenRequest, type AppTabId, appCatalog } from './app-catalog.ts'
import { AppGrid } from './app-grid.tsx'
import { AppLoader } from './app-loader.tsx'
import { AppTabStrip } from './app-tab-strip.tsx'
import { AppTabsStore } from './app-tabs-store.ts'
import { elementIds } from './element-ids.ts'
import './apps.css'

interface AppTabsWorkspaceProps extends AppContext {
  project?: ProjectRecord
  accountRevision: number
  visible: boolean
  request: AppOpenRequest | null
  onActiveChange: (id: AppTabId) => void
  /** No control offers the local MCP settings yet. */
  onOpenMcp: () => void
  registry?: readonly AppDefinition[]
}

/** It belongs to one account and one project: its host gives it another key when either changes. */
export function AppTabsWorkspace(props: AppTabsWorkspaceProps) {
  const { project, projectId, accountRevision, visible, request, registry = appCatalog } = props
  const store = useOwnedStore(
    () =>
      new AppTabsStore({
        desktop: window.desktop,
        registry,
        accountRevision,
        projectId: projectId ?? null,
        registerLeaveGuard,
        // Wrapped in an arrow because the browser's confirm throws an illegal invocation when it
        // is called as a method of some object other than the window.
        confirm: question => window.confirm(question),
      }),
  )
  const { tabs, active, loaded, error } = useStore(store)
  const idPrefix = useId()
  const onScreen = useDocumentVisible() && visible
  // Having no project id is a valid state that blocks only the apps requiring a project. An id
  // whose record is missing or archived blocks every panel.
  const unavailable = projectId !== undefined && (!project || isProjectArchived(project))
  // Reads the newest callback without being a dependency, so a host that passes a new function on
  // each render does not cause another report.
  const reportActive = useEffectEvent(props.onActiveChange)

  // Runs again whenever the workspace is shown, so a layout that is still not loaded is asked for
  // once more; a loaded one is left alone.
  useEffect(() => {
    if (visible && !loaded && !unavailable) void store.load()
  }, [store, visible, loaded, unavailable])
  // Requests are compared by identity: to open the same app a second time the host must pass a new
  // object.
  useEffect(() => {
    if (loaded && request && !unavailable) store.handle(request)
  }, [store, loaded, request, unavailable])
  // An open tab menu is dropped when the pane is hidden and also when the whole document is.
  useEffect(() => {
    if (!onScreen) store.setMenu(null)
  }, [store, onScreen])
  useEffect(() => reportActive(active), [active])

  const panel = (id: AppTabId) => {
    const ids = elementIds(idPrefix, id)
    return { role: 'tabpanel', id: ids.panel, 'aria-labelledby': ids.tab, hidden: id !== active }
  }

  return (
    <section className="vrd-pane vrd-apps-page" aria-label="应用工作区" hidden={!visible}>
      <AppTabStrip store={store} idPrefix={idPrefix} visible={onScreen} />
      {error && (
        <Notice role="alert" flush className="vrd-apps-error">
          {error}
          <IconButton label="重试读取布局" icon="RefreshCw" iconSize={14} onClick={() => store.retry()} />
        </Notice>
      )}
      <div className="vrd-page vrd-apps-navigation" {...panel('navigation')}>
        <AppGrid
          apps={registry}
          status={unavailable ? 'unavailable' : loaded ? 'ready' : 'loading'}
          hasProject={projectId !== undefined}
          onOpen={(appId, section) => store.open(appId, section)}
        />
      </div>
      {/* In the registry's order: a panel that moved in the document would lose its scroll position. */}
      {registry
        .filter(({ appId }) => tabs.includes(appId))
        .map(app => (
          <div key={app.appId} className="vrd-app-panel" {...panel(app.appId)}>
            {unavailable || (app.requiresProject && projectId === undefined) ? (
              <EmptyState icon="Folder" heading="当前项目不可用" />
            ) : (
              <AppPage store={store} app={app} active={onScreen && app.appId === active} context={props} />
            )}
          </div>
        ))}
    </section>
  )
}

interface AppPageProps {
  store: AppTabsStore
  app: AppDefinition
  active: boolean
  context: AppContext
}

function AppPage({ store, app, active, context }: AppPageProps) {
  const { appId } = app
  const { projectId, sessionId, threadId, onFile, onContinue } = context
  const { mounted, requests } = useStore(store)
  // Keeps its identity between renders, so a page that uses it as an effect dependency does not
  // register its guard anew each time.
  const registerGuard = useCallback((guard: AppGuard) => store.registerGuard(appId, guard), [store, appId])
  // A tab can be open before its page is mounted; its panel then stays empty.
  if (!mounted.includes(appId)) return null
  // The context is in fact the whole props object of the workspace, so the fields are picked by
  // hand to keep the rest from reaching a page.
  const page = { projectId, sessionId, threadId, onFile, onContinue, active, registerGuard }
  return <AppLoader app={app} page={{ ...page, openRequest: requests[appId] }} />
}

function useDocumentVisible(): boolean {
  return useSyncExternalStore(onVisibilityChange, () => document.visibilityState !== 'hidden')
}

/**
 * Stands at module level for a constant identity; an inline function would make React subscribe
 * again on each render.
 */
function onVisibilityChange(listener: () => void): () => void {
  document.addEventListener('visibilitychange', listener)
  return () => document.removeEventListener('visibilitychange', listener)
}
