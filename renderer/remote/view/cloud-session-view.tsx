/*
 * Draws one cloud project or session: header, notices, conversation beside files, and the share
 * dialog. A CloudSessionStore owned by the view holds the state; props flow into it through layout
 * effects, and the parts read it through useStore and call its methods. `open` stands for the
 * session now shown, and its key selects the tab state and the scroll position. Drafts, tabs and
 * read marks are looked up by account revision, outside the view's own store.
 */
import { useEffect, useLayoutEffect, useState } from 'react'
import { cloudReadMarksOf, useOwnedStore, useStableCallback, useStore } from '../../base/index.ts'
import { SplitConversationLayout } from '../../composer/index.ts'
import { useTimelineScroll } from '../../timeline/index.ts'
import type { CloudSessionTarget, CloudWorkspace } from '../client/index.ts'
import { CloudConversation } from '../conversation/cloud-conversation.tsx'
import { CloudShareDialog } from '../conversation/cloud-sharing.tsx'
import { cloudDraftsOf } from '../drafts/cloud-drafts-store.ts'
import { CloudFilePanel } from '../files/cloud-file-panel.tsx'
import { SnapshotFiles } from '../files/snapshot-files.tsx'
import { CloudSessionStore } from '../session/cloud-session-store.ts'
import { cloudTabsOf } from '../session/tab-states.ts'
import { SessionHeader } from './session-header.tsx'
import { SessionNotices } from './session-notices.tsx'
import './cloud-session.css'

interface CloudSessionViewProps {
  /** Another account revision needs another `key`. */
  revision: number
  target: CloudSessionTarget
  /** A manager stands in its place. It goes on following its operation. */
  hidden: boolean
  onTargetChange: (target: CloudSessionTarget) => void
  /** Gets each workspace that the view reads. */
  onCatalog: (workspace: CloudWorkspace) => void
}

/** A project or session on a cloud computer, drawn like a local one. */
export function CloudSessionView(props: CloudSessionViewProps) {
  // The store stays the same while the target changes; what changes is `open`, which is passed on
  // to the parts below.
  const view = useCloudSession(props)
  // Files count as available only if the capability is exactly true and there is a session.
  // Otherwise SnapshotFiles takes the place of the file panel.
  const { open, folded, split, visible, hasFiles, name } = useStore(view, ({ open, folded, conditions }) => ({
    open,
    folded,
    split: conditions.split,
    visible: conditions.conversationVisible,
    hasFiles: conditions.capabilities.files === true && conditions.hasSession,
    name: conditions.project?.name || '项目文件',
  }))
  const { tab, fileName } = useStore(view.tabs, () => view.tabs.of(open.key))
  // Reported by CloudFilePanel. Without that panel nobody would report it, so the layout is told
  // that a preview is open whenever `hasFiles` is false.
  const [previewOpen, setPreviewOpen] = useState(false)
  const scroll = useTimelineScroll(open.key, visible)
  // What `on` returns becomes the effect's cleanup, so a new view or scroll object replaces the
  // old subscription. Both notices let the scroll code keep the reader's place, when older items
  // arrive and when the layout changes.
  useEffect(() => view.notices.on('older', scroll.preserveHistory), [view, scroll])
  useEffect(() => view.notices.on('layoutChange', scroll.preserveLayout), [view, scroll])

  // Hiding uses the attribute and keeps everything mounted, so the store lives on. The file
  // panel's key holds computer and project but no session: moving between sessions of one project
  // keeps the panel, while another project mounts a fresh one.
  return (
    <section className="vrd-pane vrd-cloud-session" hidden={props.hidden}>
      <SessionHeader view={view} open={open} scroll={scroll} />
      <SessionNotices view={view} open={open} />
      <SplitConversationLayout
        mode="files"
        split={split}
        previewOpen={previewOpen || !hasFiles}
        contentVisible={tab === 'files'}
        conversation={<CloudConversation view={view} open={open} scroll={scroll} />}
        scroll={scroll}
        onAvailableWidth={availableWidth => view.setLayout({ availableWidth })}
        folded={folded}
        onFold={folded => view.setLayout({ folded })}
      >
        <section className="vrd-pane" aria-label="项目文件">
          {hasFiles ? (
            <CloudFilePanel
              key={`${open.target.computerId} ${open.target.projectId}`}
              view={view}
              name={name}
              fileName={fileName}
              visible={tab === 'files' && !props.hidden}
              onPreviewChange={setPreviewOpen}
            />
          ) : (
            <SnapshotFiles view={view} name={name} fileName={fileName} />
          )}
        </section>
      </SplitConversationLayout>
      <CloudShareDialog open={open} />
    </section>
  )
}

/**
 * Creates the store and keeps it in step with the props. `target` and `hidden` are passed on when
 * they change, but `revision` is read at creation alone, which is why another revision needs
 * another key.
 */
function useCloudSession({ revision, target, hidden, ...listeners }: CloudSessionViewProps): CloudSessionStore {
  // The store keeps the callbacks it was built with, so they are wrapped to stay the same function
  // while calling what the latest props hold.
  const onTargetChange = useStableCallback(listeners.onTargetChange)
  const onCatalog = useStableCallback(listeners.onCatalog)
  const view = useOwnedStore(
    () =>
      new CloudSessionStore({
        revision,
        target,
        onTargetChange,
        onCatalog,
        drafts: cloudDraftsOf(revision),
        tabs: cloudTabsOf(revision),
        // The marks are looked up when a ticket is asked for, not when the store is built.
        readTicket: shown => cloudReadMarksOf(revision).ticket(shown),
      }),
  )
  // Layout effects run before the browser paints, so a changed target or hidden state reaches the
  // store before the user sees the old one in its place.
  useLayoutEffect(() => view.show(target), [view, target])
  useLayoutEffect(() => view.setLayout({ hidden }), [view, hidden])
  return view
}
