/*
 * Draws the workspace from one store, which is handed down as `page` to the project column, the
 * local session, the managers and the dialogs. The local session reads its layout from that store
 * and reports width and folding back to it, so the split follows from the store's state. Only the
 * open file preview is kept in a component.
 */
import { useState } from 'react'
import { useOwnedStore, useStore, windowNavigation } from '../../base/index.ts'
import { SplitConversationLayout } from '../../composer/index.ts'
import { ConversationView } from '../conversation/conversation-view.tsx'
import { useConversationScroll } from '../conversation/use-conversation-scroll.ts'
import { ProjectManager } from '../manager/project-manager.tsx'
import { ProjectDialogs } from '../projects/project-dialogs.tsx'
import { ProjectSessionColumn } from '../sidebar/project-session-column.tsx'
import { AppsHost } from './apps-host.tsx'
import { CloudViews } from './cloud-views.tsx'
import { FilesHost } from './files-host.tsx'
import { SeenStatusTracker } from './seen-status-tracker.ts'
import { SessionShareDialog } from './session-share-dialog.tsx'
import { useComposerFocus } from './use-composer-focus.ts'
import { usePinOfNewSession } from './use-pin-of-new-session.ts'
import { useWorkspaceShow } from './use-workspace-show.ts'
import { ViewingReport } from './viewing-report.tsx'
import { WebHost } from './web-host.tsx'
import { WorkspaceHeader } from './workspace-header.tsx'
import { isSplit, showsLocalSession } from './workspace-layout.ts'
import { WorkspaceNotice } from './workspace-notice.tsx'
import { WorkspaceStore } from './workspace-store.ts'

interface WorkspacePageProps {
  accountRevision: number
  /** The rail's place for the project column. */
  sidebarHost?: Element | null
}

/** It belongs to one account: the frame around it is made anew for each. */
export function WorkspacePage({ accountRevision, sidebarHost }: WorkspacePageProps) {
  // The store takes the revision when it is built and keeps it in a readonly field. Nothing here
  // passes on a later one, so another account needs another store.
  const page = useOwnedStore(
    () => new WorkspaceStore({ desktop: window.desktop, navigation: windowNavigation, accountRevision }),
  )
  useWorkspaceShow(page)
  useComposerFocus(page)
  usePinOfNewSession(page)
  return (
    <>
      {sidebarHost && <ProjectSessionColumn page={page} host={sidebarHost} />}
      <LocalSession page={page} />
      <ProjectManager page={page} />
      <CloudViews page={page} />
      <ProjectDialogs page={page} />
      <SessionShareDialog page={page} />
      <SeenStatusTracker page={page} />
      <ViewingReport page={page} />
    </>
  )
}

function LocalSession({ page }: { page: WorkspaceStore }) {
  // `FilesHost` reports the preview and the layout reads it, so the flag lives in the component
  // around both.
  const [previewOpen, setPreviewOpen] = useState(false)
  const { tab, split, folded, isShown } = useStore(page, state => ({
    tab: state.tab,
    split: isSplit(state),
    folded: state.conversationFolded,
    isShown: showsLocalSession(state),
  }))
  // The header, the conversation and the layout share this one object, so that all three deal with
  // the same scroll position.
  const scroll = useConversationScroll(page)

  // Hidden, not unmounted, so that the preview flag and the state of the hosts inside outlast the
  // time in which something else is shown. The tabs `chat` and `apps` both give the layout the
  // mode `default`; they differ in `contentVisible`, which is false for `chat`.
  return (
    <section className="vrd-pane vrd-local-session" hidden={!isShown}>
      <WorkspaceHeader page={page} scroll={scroll} />
      <WorkspaceNotice page={page} />
      <SplitConversationLayout
        mode={tab === 'chat' || tab === 'apps' ? 'default' : tab}
        split={split}
        folded={folded}
        previewOpen={previewOpen}
        contentVisible={tab !== 'chat'}
        conversation={<ConversationView page={page} scroll={scroll} />}
        scroll={scroll}
        onAvailableWidth={width => page.setAvailableWidth(width)}
        onFold={folded => page.setConversationFolded(folded)}
      >
        <FilesHost page={page} onPreviewChange={setPreviewOpen} />
        <WebHost page={page} />
        <AppsHost page={page} />
      </SplitConversationLayout>
    </section>
  )
}
