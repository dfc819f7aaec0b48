/*
 * Puts together the browser pane of one task and decides what stands on its surface. The tab
 * strip, toolbar, find bar, notices and data panel share one BrowserChromeStore, reading the task
 * from it and sending commands back. The start page and the challenge form know nothing of the
 * store and report through callbacks. Keyboard and desktop commands arrive in one table of actions
 * here, which turns them into focus moves, local state or store calls.
 */
import { useEffect, useRef, useState } from 'react'
import { useFocusAfterRemoval, useOwnedStore, useStore, useTaskStatus } from '../base/index.ts'
import { BrowserChromeStore, type BrowserOpenRequest, selectActiveTab } from './browser-chrome-store.ts'
import { BrowserNotices } from './browser-notices.tsx'
import { BrowserStartPage } from './browser-start-page.tsx'
import { BrowserTabStrip } from './browser-tab-strip.tsx'
import { BrowserToolbar, type ToolbarFocus } from './browser-toolbar.tsx'
import { FindBar } from './find-bar.tsx'
import { SiteChallengeForm } from './site-challenge-form.tsx'
import { SiteDataPanel } from './site-data-panel.tsx'
import { useBrowserCommands } from './use-browser-commands.ts'
import { usePresentedSurface } from './use-presented-surface.ts'
import './browser.css'

interface ResearchBrowserChromeProps {
  taskId: string
  /**
   * When false the section is only hidden, not unmounted, so the store, the find bar and typed
   * text survive.
   */
  visible: boolean
  /** A dialog of the page stands over the browser. */
  blocked?: boolean
  openURL?: BrowserOpenRequest
  /** To be left out from now on: each new chrome opens what it is given, and so brings its tab to the front. */
  onLinkOpened: (link: BrowserOpenRequest) => void
}

/** What stands around a task's web pages. The pages themselves are the desktop's, which lays them over the surface. */
export function ResearchBrowserChrome(props: ResearchBrowserChromeProps) {
  const { identity } = useTaskStatus()
  // A change of identity or task mounts a new chrome, so no store, find bar or open panel carries
  // over from one to the other.
  return <TaskChrome key={`${identity}|${props.taskId}`} {...props} />
}

function TaskChrome({ taskId, visible, blocked = false, openURL, onLinkOpened }: ResearchBrowserChromeProps) {
  const store = useOwnedStore(
    () => new BrowserChromeStore({ desktop: window.desktop, taskId, linkOpened: onLinkOpened }),
  )
  const tab = useStore(store, selectActiveTab)
  // Tells a task that hasn't arrived from one without an active tab: the start page stands for the
  // latter, but must not flash up before the former.
  const { isLoaded, challenge } = useStore(store, ({ task }) => ({ isLoaded: !!task, challenge: task?.challenge }))
  const surface = usePresentedSurface(store, { visible, blocked })
  const section = useRef<HTMLElement>(null)
  useFocusAfterRemoval(section, activeTabIn)
  const toolbar = useRef<ToolbarFocus>(null)
  // Stays true while the pane is hidden, though the panel isn't rendered then, so the panel
  // returns with the pane.
  const [isPanelOpen, setPanelOpen] = useState(false)
  // Each new `serial` is a new, empty find bar.
  const [finding, setFinding] = useState<{ tabId: string; serial: number }>()
  // Set during rendering, so React renders again before it shows anything, and no find bar appears
  // for a tab that is no longer the active one.
  if (finding && finding.tabId !== tab?.id) setFinding(undefined)

  // A rerender with the same request doesn't open it again; a different request or a new store
  // does.
  useEffect(() => {
    if (openURL) store.openLink(openURL)
  }, [store, openURL])

  useBrowserCommands(
    store,
    { visible, blocked },
    {
      address: () => toolbar.current?.focus('address'),
      downloadsClosed: () => toolbar.current?.focus('downloads'),
      moreClosed: () => toolbar.current?.focus('more'),
      data: () => setPanelOpen(true),
      find: () => {
        // Only a website can be searched. Asking again while the bar is open raises the serial
        // from 1 to 2, and the changed key replaces the bar with an empty one; after closing, the
        // count starts at 1 again.
        if (tab?.kind === 'website') setFinding({ tabId: tab.id, serial: (finding?.serial ?? 0) + 1 })
      },
      new: () => store.send({ kind: 'create' }),
      restore: () => store.send({ kind: 'restore' }),
      close: () => tab && store.send({ kind: 'close', tabId: tab.id }),
      reload: () => store.actOnPage('reload'),
    },
  )

  return (
    <section ref={section} className="vrd-pane vrd-research-browser" aria-label="任务网页" hidden={!visible}>
      <BrowserTabStrip store={store} />
      <BrowserToolbar store={store} ref={toolbar} />
      {finding && (
        <FindBar key={finding.serial} store={store} tabId={finding.tabId} onClose={() => setFinding(undefined)} />
      )}
      <BrowserNotices store={store} />
      <div ref={surface} className="vrd-research-surface">
        {isLoaded && tab?.kind !== 'website' && !challenge && (
          <BrowserStartPage key={tab?.id} onOpen={url => store.go(url)} />
        )}
        {challenge && (
          <SiteChallengeForm
            key={challenge.id}
            challenge={challenge}
            onAnswer={answer => store.send({ kind: 'answer', challengeId: challenge.id, ...answer })}
          />
        )}
      </div>
      {isPanelOpen && visible && <SiteDataPanel store={store} onClose={() => setPanelOpen(false)} />}
    </section>
  )
}

/** For a tab that was closed, or its start page. */
const activeTabIn = (_: HTMLElement, section: HTMLElement) => () =>
  section.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')
