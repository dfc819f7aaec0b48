/*
 * Draws the frame around a page: the rail, an optional title bar, notices, the page itself and the
 * toasts, all under one query cache. The path gives the page, and the page's entry in `pages`
 * decides on the bar and on what the rail marks as active. The rail hands up an element through
 * `setSidebarHost`, which then goes down to the quick sidebar and to the routed page. Kept pages
 * are drawn beside the routed one and outside its error boundary.
 */
import { useEffect, useState } from 'react'
import type { AppSnapshot } from '../../../common/app-snapshot.ts'
import {
  ErrorReportNotice,
  RenderErrorBoundary,
  SessionOperationNotice,
  useLocation,
  useStore,
} from '../../base/index.ts'
import { OfficeComponentToast } from '../../components/index.ts'
import { loadQuickSidebar } from '../../workspace/index.ts'
import { AnnouncementsHost } from '../hosts/announcements-host.tsx'
import { KeptPages } from '../hosts/kept-pages.tsx'
import { DesktopNoticeToast } from '../notices/desktop-notice-toast.tsx'
import { LocalDataMigrationProgress } from '../notices/local-data-migration-progress.tsx'
import { NavigationRail } from '../rail/navigation-rail.tsx'
import { AccountRecoveryNotice } from './account-recovery-notice.tsx'
import { lazyPage } from './lazy-page.tsx'
import { PageQueryCache } from './page-query-cache.tsx'
import { isWorkspaceAvailable, pageOf, pages } from './pages.ts'
import type { RootStore } from './root-store.ts'
import { RoutedPage } from './routed-page.tsx'

/**
 * Made once for the module. Made during a render, it would be a new component type each time, and
 * React would throw the mounted sidebar away.
 */
const QuickSidebar = lazyPage(loadQuickSidebar)

/**
 * `AppRoot` keys the tree around this by account revision, so a new revision mounts all of it
 * afresh, along with the state below.
 */
export function MainLayout({ root, snapshot }: { root: RootStore; snapshot: AppSnapshot }) {
  const { account } = snapshot
  const alert = useStore(root, state => state.alert)
  const { pathname } = useLocation()
  const page = pageOf(pathname)
  // The rail's name falls back to the page's own: `plans` stays `plans`, while `workspace` becomes
  // `agent` and `account` becomes `settings`.
  const { title, header, Tabs, railView = page } = pages[page]
  // An account without a revision counts as 0, as it does in the key that `AppRoot` sets.
  const revision = account.revision ?? 0
  // State and not a ref, because the arrival of the element has to cause another render. It is
  // null at first, so the quick sidebar can't be drawn before the rail has been mounted.
  const [sidebarHost, setSidebarHost] = useState<Element | null>(null)
  // Narrower than `isWorkspaceAvailable`: with `localOnly` there is a workspace, but neither the
  // bar's tabs nor the office toast.
  const signedIn = account.status === 'signed-in'

  // For the window's bench, and for whoever profiles the start.
  useEffect(() => void performance.mark(`shell:${account.status}`), [account.status])

  return (
    <PageQueryCache revision={revision}>
      <div className="vrd-shell" data-testid="app-shell">
        <NavigationRail
          accountRevision={revision}
          activeView={railView}
          signedIn={signedIn}
          nickname={account.nickname}
          localOnly={account.localOnly}
          workspaceAvailable={isWorkspaceAvailable(account)}
          workspaceHostRef={setSidebarHost}
          update={snapshot.update}
        />
        {sidebarHost && isWorkspaceAvailable(account) && page !== 'workspace' && (
          <QuickSidebar revision={revision} host={sidebarHost} />
        )}
        <main className="vrd-main">
          <AnnouncementsHost root={root} snapshot={snapshot} deferred={false} />
          {header === 'title' && (
            <header className="vrd-bar">
              <h1>{title}</h1>
              <span className="vrd-spacer" />
              {signedIn && Tabs && <Tabs />}
            </header>
          )}
          {snapshot.localStoragePreparing ? (
            <LocalDataMigrationProgress state={snapshot.localStorageProgress} />
          ) : (
            <AccountRecoveryNotice root={root} account={account} />
          )}
          {account.localDevelopment && page === 'workspace' && (
            <small className="vrd-development-note">
              开发模式 · 模型请求使用测试凭证，不扣会员额度；云盘等账户服务仍需登录。
            </small>
          )}
          {alert && (
            <ErrorReportNotice flush role="alert" noticeKey={alert} onDismiss={() => root.dropAlert()}>
              {alert}
            </ErrorReportNotice>
          )}
          <SessionOperationNotice />
          <KeptPages snapshot={snapshot} page={page} />
          <RenderErrorBoundary scope="page" title={`${title}暂时无法显示`} resetKey={pathname}>
            <RoutedPage root={root} snapshot={snapshot} page={page} sidebarHost={sidebarHost} />
          </RenderErrorBoundary>
          <div className="vrd-toasts">
            {signedIn && <OfficeComponentToast />}
            <DesktopNoticeToast revision={revision} />
          </div>
        </main>
      </div>
    </PageQueryCache>
  )
}
