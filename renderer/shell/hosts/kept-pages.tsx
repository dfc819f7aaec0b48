/*
 * Keeps the main pages mounted side by side and tells each whether it is the one shown. The home
 * page is rendered from the start, while the others wait until they are first opened and then
 * stay. Each sits in an error boundary of its own, so a page that fails to render leaves the rest
 * standing. Account and library state decide which pages may exist at all.
 */
import type { ReactNode } from 'react'
import type { AppSnapshot } from '../../../common/app-snapshot.ts'
import { RenderErrorBoundary, useWasActive } from '../../base/index.ts'
import { loadDirectMessagesPage } from '../../collaboration/index.ts'
import { loadHomePage } from '../../workspace/index.ts'
import { lazyPage } from '../root/lazy-page.tsx'
import { type AppPage, isWorkspaceAvailable, pages } from '../root/pages.ts'

/**
 * The lazy components are made once, outside any render. Made inside one, they would be new types
 * each time, and React would remount the pages and lose their state.
 */
const HomePage = lazyPage(loadHomePage)
const DirectMessagesPage = lazyPage(loadDirectMessagesPage)
/**
 * Here the import of the module itself waits as well, until the page is first loaded.
 */
const LiteratureLibraryPage = lazyPage(async () => (await import('../../drive/index.ts')).loadLiteratureLibraryPage())
const CloudDrivePage = lazyPage(async () => (await import('../../drive/index.ts')).loadCloudDrivePage())
const PlansPage = lazyPage(async () => (await import('../../plans/index.ts')).loadPlansPage())

/** The pages that are only hidden while another is shown, so that each stays as it was left. */
export function KeptPages({ snapshot, page }: { snapshot: AppSnapshot; page: AppPage }) {
  const { account, libraryAvailable } = snapshot
  // An account state without a revision, such as one still being restored, counts as 0.
  const revision = account.revision ?? 0
  // When this turns false, the pages that depend on it are unmounted, not hidden, so nothing of
  // them is kept for the next sign-in.
  const signedIn = account.status === 'signed-in'
  // Decided by the account separately from being signed in. It gates the plans page, and is also
  // what the home page receives as its signed-in flag.
  const hasWorkspace = isWorkspaceAvailable(account)
  return (
    <>
      <RenderErrorBoundary scope="home" title="首页暂时无法显示" active={page === 'home'}>
        <HomePage signedIn={hasWorkspace} active={page === 'home'} revision={revision} />
      </RenderErrorBoundary>
      {signedIn && (
        <KeptPage name="collaboration" shown={page}>
          {active => <DirectMessagesPage active={active} revision={revision} />}
        </KeptPage>
      )}
      {signedIn && (
        <KeptPage name="literature" shown={page} scope="literature">
          {active => (
            <div className="vrd-literature-host" hidden={!active}>
              <LiteratureLibraryPage active={active} />
            </div>
          )}
        </KeptPage>
      )}
      {signedIn && libraryAvailable && (
        <KeptPage name="library" shown={page}>
          {active => <CloudDrivePage active={active} accountRevision={revision} />}
        </KeptPage>
      )}
      {hasWorkspace && (
        <KeptPage name="plans" shown={page} scope="plans">
          {active => <PlansPage active={active} revision={revision} />}
        </KeptPage>
      )}
    </>
  )
}

interface KeptPageProps {
  name: AppPage
  /**
   * The page now in front, which is the same for all of them. A kept page is active when its own
   * name equals this one.
   */
  shown: AppPage
  scope?: 'page' | 'literature' | 'plans'
  /**
   * A function rather than ready elements, so that the page gets the active flag and is not
   * created before its first opening.
   */
  children: (active: boolean) => ReactNode
}

/** It is made when it is first opened. */
function KeptPage({ name, shown, scope = 'page', children }: KeptPageProps) {
  // With the name "plans" and "library" shown, this is false. If plans was opened before, it is
  // still rendered, with an active flag of false.
  const active = name === shown
  const wasActive = useWasActive(active)
  return (
    <RenderErrorBoundary scope={scope} title={`${pages[name].title}暂时无法显示`} active={active}>
      {wasActive && children(active)}
    </RenderErrorBoundary>
  )
}
