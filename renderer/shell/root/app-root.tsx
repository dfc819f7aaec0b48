/*
 * Makes the root store, draws a loading line until its first snapshot is there, and then lets
 * `Screen` work out what to show from the account and the path. Pages whose header is `none` stand
 * alone, and the others are drawn inside `MainLayout`. Changes come back through the store's
 * snapshot and the navigation, so nothing here keeps a screen of its own.
 */
import { useEffect } from 'react'
import type { AppSnapshot } from '../../../common/app-snapshot.ts'
import {
  SessionOperationsProvider,
  ShareViewsContext,
  useGuardedNavigate,
  useLocation,
  useOwnedStore,
  useStore,
  windowNavigation,
} from '../../base/index.ts'
import { Button, Icon, refuseOverlongText } from '../../ui/index.ts'
import { InstallingDialog } from '../../updates/index.ts'
import { AnnouncementsHost } from '../hosts/announcements-host.tsx'
import { shareViews } from '../hosts/share-views.ts'
import { useCollaborationLife } from '../hosts/use-collaboration-life.ts'
import { MainLayout } from './main-layout.tsx'
import { followNavigationRequests } from './navigation-requests.ts'
import { isWorkspaceAvailable, needsSignIn, pageOf, pages, prefetchPagesWhenIdle } from './pages.ts'
import { RootStore } from './root-store.ts'
import { RoutedPage } from './routed-page.tsx'
import { interceptWebLinks } from './web-links.ts'

/** Follows the account and the route to the screen that they call for. */
export function AppRoot() {
  const root = useOwnedStore(() => new RootStore(window.desktop, windowNavigation))
  const snapshot = useStore(root, state => state.snapshot)

  // The revision is handed over as a function because requests arrive long after this effect has
  // run. A plain value would stay that of the first render, and conversations of the present
  // account would be dropped.
  useEffect(() => followNavigationRequests(window.desktop, windowNavigation, () => root.revision), [root])
  useEffect(() => interceptWebLinks(url => root.openExternalLink(url)), [root])
  useEffect(refuseOverlongText, [])

  if (snapshot) {
    return (
      <>
        <Screen root={root} snapshot={snapshot} />
        <InstallingDialog />
      </>
    )
  }
  return (
    <p role="status" className="vrd-loading-screen vrd-when-slow">
      正在加载账户…
    </p>
  )
}

/**
 * Mounted only once there is a snapshot, so its effects can rely on a known account.
 */
function Screen({ root, snapshot }: { root: RootStore; snapshot: AppSnapshot }) {
  const { account } = snapshot
  const { revision, connectionRetryable } = account
  const navigate = useGuardedNavigate()
  const page = pageOf(useLocation().pathname)
  // Signed out at `/plans`, this is true. With `localOnly` set it is false even at `/library`,
  // which then gets its placeholder.
  const mustSignIn = needsSignIn(page, account)
  const hasWorkspace = isWorkspaceAvailable(account)

  useEffect(prefetchPagesWhenIdle, [])
  // Depends on the boolean and not on the account, so further snapshots that still call for a
  // sign-in don't start the move again.
  useEffect(() => {
    if (mustSignIn) void root.moveToSignIn()
  }, [root, mustSignIn])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each account revision gets a schedule of its own.
  useEffect(() => (connectionRetryable ? root.retryConnection() : undefined), [root, connectionRetryable, revision])
  useCollaborationLife(account, page === 'collaboration')

  // The sign-in is drawn at once, while `moveToSignIn` is still asking for a fresh snapshot. Until
  // the path follows, the page that is closed to this account isn't mounted.
  const shown = mustSignIn ? 'login' : page
  if (pages[shown].header === 'none') {
    return (
      <main className="vrd-entry-screen">
        <AnnouncementsHost root={root} snapshot={snapshot} deferred={shown === 'login' || !hasWorkspace} />
        {shown === 'login' && hasWorkspace && (
          <Button variant="ghost" className="vrd-entry-return" onClick={() => navigate('/workspace')}>
            <Icon name="ArrowLeft" />
            返回工作台
          </Button>
        )}
        <RoutedPage root={root} snapshot={snapshot} page={shown} />
      </main>
    )
  }
  // Whatever is kept below belongs to one account.
  return (
    <SessionOperationsProvider key={revision ?? 0} revision={revision ?? 0}>
      <ShareViewsContext value={shareViews}>
        <MainLayout root={root} snapshot={snapshot} />
      </ShareViewsContext>
    </SessionOperationsProvider>
  )
}
