import { useEffect } from 'react'
import {
  clearFileDraftNavigation,
  endAll,
  isLaidOut,
  onWindowEvent,
  readFileDraftNavigation,
  useStore,
} from '../../base/index.ts'
import { selectSessionId } from '../workbench/selectors.ts'
import type { WorkspaceStore } from './workspace-store.ts'

/** The user goes on typing once a new session or project was asked for, or a file's reference is in the draft. */
export function useComposerFocus(page: WorkspaceStore): void {
  const { workbench, accountRevision } = page
  const sessionId = useStore(workbench, selectSessionId)

  useEffect(() => {
    const focusSoon = () => requestAnimationFrame(focusComposer)
    function showComposer() {
      page.setShowConversation(true)
      page.setConversationFolded(false)
      focusSoon()
    }
    return endAll(workbench.notices.on('composerWanted', showComposer), page.notices.on('projectCreated', focusSoon))
  }, [page, workbench])

  useEffect(() => {
    if (!sessionId) return
    // What opened the session from another page is gone, together with that page's sidebar.
    const frame = requestAnimationFrame(() => document.activeElement === document.body && focusComposer())
    return () => cancelAnimationFrame(frame)
  }, [sessionId])

  useEffect(() => {
    if (!sessionId) return
    // The desktop has written the cloud file's line already. The record only says that it is there.
    async function takeCloudReference() {
      const record = readFileDraftNavigation(accountRevision, sessionId)
      if (!record) return
      page.showSession(null)
      page.selectTab('chat')
      page.setShowConversation(true)
      await workbench.refresh()
      await new Promise(requestAnimationFrame)
      if (!page.ended && workbench.selectedSession === sessionId && focusComposer()) clearFileDraftNavigation(record)
    }
    void takeCloudReference()
    return onWindowEvent('vrd:file-draft-navigation', takeCloudReference)
  }, [page, workbench, accountRevision, sessionId])
}

function focusComposer(): boolean {
  const input = document.querySelector<HTMLTextAreaElement>('#vrd-task-conversation .vrd-agent-composer textarea')
  if (!input || !isLaidOut(input)) return false
  input.focus({ preventScroll: true })
  input.setSelectionRange(input.value.length, input.value.length)
  return true
}
