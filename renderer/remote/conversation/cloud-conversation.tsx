/*
 * Lays out one cloud session: its messages and composer on one side, and its sub-agents' panel on
 * the other. The view's conditions decide what is visible, and the agents store decides whether a
 * panel is wanted. While the conversation is visible, its reading is reported too, and its outcome
 * is acknowledged once the window is being watched.
 */
import { useEffect, useState } from 'react'
import {
  cloudReadMarksOf,
  isWindowWatched,
  onWindowWatchedChange,
  useReadingPresence,
  useSettingsSwitch,
  useStore,
  useTrackedSessionShortcut,
} from '../../base/index.ts'
import { ComposerDock, SubAgentSplitView } from '../../composer/index.ts'
import { knownAgentsOf, MessageScroll, SubAgentPanel, type TimelineScroll } from '../../timeline/index.ts'
import { CloudComposer } from '../composer/cloud-composer.tsx'
import { hasSubAgents, panelTreeOf } from '../session/agent-tree-store.ts'
import { type OfSession, useImageInspection } from './cloud-item.tsx'
import { CloudMessages } from './cloud-messages.tsx'

/** The conversation's column, with the panel of its sub-agents once the user has chosen one. */
export function CloudConversation({ view, open, scroll }: OfSession & { scroll: TimelineScroll }) {
  const { agents, key } = open
  const { visible, hasComposer } = useStore(view, ({ conditions }) => ({
    visible: conditions.conversationVisible,
    hasComposer: conditions.hasSession || conditions.typesAhead,
  }))
  // The panel has room only while the session's tab is `messages`.
  const isAlone = useStore(view.tabs, () => view.tabs.of(key).tab === 'messages')
  const known = useStore(agents, ({ tree }) => knownAgentsOf(tree))
  // Being open isn't enough: the tree must also have sub-agents, or the panel would stand empty.
  const isChosen = useStore(agents, state => state.open && hasSubAgents(state.tree))
  // Held here because the split view reports the dragging and the panel inside it needs to know.
  const [resizing, setResizing] = useState(false)
  // On another tab the panel is closed but stays mounted, since `panel` depends on `isChosen`
  // alone. Its state is there again when the user returns to the messages.
  const showsPanel = isChosen && isAlone
  useSeenMark({ view, open }, visible)

  // The pane is hidden rather than removed, so the messages and the composer keep their state
  // while something else is shown. The `key` on the messages starts them afresh for another
  // session.
  const conversation = (
    <div className="vrd-pane vrd-chat-workspace" hidden={!visible}>
      <MessageScroll scroll={scroll} label="云端消息">
        <CloudMessages key={key} view={view} open={open} scroll={scroll} />
      </MessageScroll>
      {hasComposer && (
        <ComposerDock scroll={scroll} visible={visible}>
          <CloudComposer view={view} open={open} onFollow={scroll.jumpToLatest} />
        </ComposerDock>
      )}
    </div>
  )
  return (
    <SubAgentSplitView
      visible={visible}
      conversation={conversation}
      known={known}
      scroll={scroll}
      open={showsPanel}
      panel={
        isChosen && (
          <AgentsPanel key={key} view={view} open={open} resizing={resizing} visible={visible && showsPanel} />
        )
      }
      onAgent={agents.select}
      onResizing={setResizing}
    />
  )
}

/**
 * The panel names the thread first and the item second, while `inspectImage` takes the item first,
 * so the two are swapped on the way.
 */
function AgentsPanel({ view, open, ...props }: OfSession & { visible: boolean; resizing: boolean }) {
  const { agents } = open
  const tree = useStore(agents, panelTreeOf)
  const showReasoning = useSettingsSwitch('showReasoning')
  const inspectImage = useImageInspection({ view, open })
  if (!tree) return null
  return (
    <SubAgentPanel
      {...props}
      tree={tree}
      showReasoning={showReasoning}
      sessionId={tree.rootThreadId}
      onHide={() => agents.close()}
      onAction={request => agents.act(request)}
      onInspectImage={(threadId, itemId) => inspectImage(itemId, threadId)}
      onFile={view.openFile}
      onWebLink={view.openWebLink}
    />
  )
}

/** Records that the session's outcome has been seen, and for how long it is read. */
function useSeenMark({ view: { revision }, open }: OfSession, visible: boolean): void {
  // A hidden conversation or a failed refresh yields neither ticket nor shortcut, so nothing is
  // acknowledged on the strength of an outcome that the user can't see.
  const { ticket, shortcut } = useStore(open.refresh, ({ seen, error }) => (visible && !error ? seen : {}))
  const hasItems = useStore(open.history, ({ items }) => items.length > 0)
  useReadingPresence(revision, open.key, visible && hasItems)
  useTrackedSessionShortcut(
    revision,
    shortcut && { target: { ...open.target, sessionId: shortcut.id }, session: shortcut },
  )

  // A ticket may arrive while nobody is looking. The first call then does nothing, and the
  // listener acknowledges it once the window is watched again. With a new ticket the effect drops
  // the old listener and starts over.
  useEffect(() => {
    if (!ticket) return
    const acknowledge = () => isWindowWatched() && cloudReadMarksOf(revision).acknowledge(ticket)
    acknowledge()
    return onWindowWatchedChange(acknowledge)
  }, [revision, ticket])
}
