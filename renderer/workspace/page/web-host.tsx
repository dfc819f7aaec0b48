/*
 * Loads the browser's interface on demand and passes it the page's state. A link request is handed
 * on only if it belongs to the open session, and is forgotten once opened. An open dialog blocks
 * the browser without unmounting it.
 */
import { lazy, Suspense, useState } from 'react'
import { useStore } from '../../base/index.ts'
import { showsLocalSession } from './workspace-layout.ts'
import type { WorkspaceStore } from './workspace-store.ts'

const ResearchBrowserChrome = lazy(async () => ({
  default: (await import('../../browser/index.ts')).ResearchBrowserChrome,
}))

/** The open session's browser. It comes with the first look at it, and then stays while other tabs are shown. */
export function WebHost({ page }: { page: WorkspaceStore }) {
  const { tab, linkRequest } = useStore(page)
  const isShown = useStore(page, showsLocalSession)
  const sessionId = useStore(page.workbench, ({ view }) => view?.sessionId)
  const hasDialog = useStore(page.projectDialogs, ({ dialog }) => dialog !== null)
  const [wasSelected, setWasSelected] = useState(false)
  // Setting state while rendering makes React render again at once, without an effect. The second
  // condition ends the loop, and nothing here sets it back to false.
  if (tab === 'web' && !wasSelected) setWasSelected(true)
  if (!wasSelected || !sessionId) return null

  return (
    <Suspense>
      <ResearchBrowserChrome
        taskId={sessionId}
        visible={tab === 'web' && isShown}
        blocked={hasDialog}
        openURL={linkRequest?.taskId === sessionId ? linkRequest : undefined}
        onLinkOpened={page.forgetLink}
      />
    </Suspense>
  )
}
