/*
 * Puts the home page together around one home store, which the composer, scenarios, project panel
 * and notice share. Sign-in and visibility reach that store through effects, after the render that
 * brought them. The recent sessions live in a second store, chosen by the project that the home
 * store currently holds, so data runs from the home store to the recent list and not back.
 */
import { useEffect, useMemo } from 'react'
import { useOwnedStore, useStore, windowNavigation } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Button, CloseButton, Notice, NoticeFooter } from '../../ui/index.ts'
import { HomeComposer } from './home-composer.tsx'
import { HomeNotice } from './home-notice.tsx'
import { HomeProjectPanel } from './home-project-panel.tsx'
import { HomeScenarios } from './home-scenarios.tsx'
import { HomeStore } from './home-store.ts'
import { HomeTemplates } from './home-templates.tsx'
import { RecentSessionsStore } from './recent-sessions-store.ts'
import './home.css'

interface HomePageProps {
  signedIn: boolean
  /** It stays while other pages are shown, so that its draft does. */
  active: boolean
  revision: number
}

/** Its host makes it anew for each account revision. */
export function HomePage({ signedIn, active, revision }: HomePageProps) {
  const { translate } = useMessages('shell')
  const home = useOwnedStore(() => new HomeStore({ desktop: window.desktop, navigation: windowNavigation, revision }))
  useEffect(() => home.setSignedIn(signedIn), [home, signedIn])
  useEffect(() => home.setActive(active), [home, active])
  // Without a loaded snapshot the id counts as null, even if the state holds one. Once project p
  // is loaded the id turns from null to p, and a new store is made for it.
  const recent = useRecentSessions(
    useStore(home, state => (state.loaded ? state.projectId : null)),
    active,
  )

  return (
    <section className="vrd-page" aria-label="首页" hidden={!active}>
      <div className="vrd-home">
        <header>
          <p>{translate('home.subtitle')}</p>
          <h1>{translate('home.title')}</h1>
        </header>
        <HomeScenarios home={home} recent={recent} />
        <HomeComposer home={home} signedIn={signedIn} revision={revision} />
        {signedIn && <HomeProjectPanel home={home} revision={revision} />}
        <RecentNotice recent={recent} />
        <HomeNotice home={home} />
        <HomeTemplates active={active} onUse={prompt => home.fill(prompt)} />
      </div>
    </section>
  )
}

/** A store for each project, so that no list outlives the choice that it belongs to. */
function useRecentSessions(projectId: string | null, active: boolean): RecentSessionsStore {
  const store = useMemo(() => new RecentSessionsStore(window.desktop, projectId), [projectId])
  // Declared before the effect that follows, so a new store is started before it is followed. What
  // start returns is React's cleanup, run when the project changes or the page goes.
  useEffect(() => store.start(), [store])
  // Leaving the page ends the following but not the store, so its list is still there on return.
  useEffect(() => (active ? store.follow() : undefined), [store, active])
  return store
}

/**
 * This error is kept apart from the home store's, so retrying or closing it leaves the notice
 * about the draft alone.
 */
function RecentNotice({ recent }: { recent: RecentSessionsStore }) {
  const error = useStore(recent, state => state.error)
  if (!error) return null
  return (
    <Notice role="alert">
      {error}
      <NoticeFooter>
        <Button size="sm" onClick={() => recent.reload()}>
          重试
        </Button>
        <CloseButton label="关闭最近会话提示" iconSize={14} onClick={() => recent.dismissError()} />
      </NoticeFooter>
    </Notice>
  )
}
