import { useEffect } from 'react'
import { askDesktop, sendBrowserTaskControl, useStore, useTaskStatus } from '../../base/index.ts'
import { isConversationVisible } from './workspace-layout.ts'
import type { WorkspaceStore } from './workspace-store.ts'

/** Tells the desktop which task is on screen: that one needs no notification. A component, so that it redraws nothing. */
export function ViewingReport({ page }: { page: WorkspaceStore }) {
  const { identity } = useTaskStatus(page.accountRevision)
  const visible = useStore(page, isConversationVisible)
  const sessionId = useStore(page.workbench, ({ view }) => view?.sessionId ?? null)
  const taskId = visible ? sessionId : null

  useEffect(() => {
    if (!identity) return
    // At worst the user is notified of what they are looking at.
    sendBrowserTaskControl({ kind: 'viewing', identity, taskId }).catch(() => {})
    return () => void askDesktop(() => window.desktop.browserTaskControl({ kind: 'viewing', identity, taskId: null }))
  }, [identity, taskId])
  return null
}
