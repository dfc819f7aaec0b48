/*
 * Draws one sub-agent's conversation: its state, its turns and any error, inside a scroll area
 * that fetches older history near the top. `turnsOf` derives the turns from node and state, and
 * `renderItem` draws their items with the host's handlers. Scroll position and unfolded entries
 * live in the mounted view, so a view that isn't selected is hidden and not removed.
 */
import { useLayoutEffect, useMemo, useState } from 'react'
import type { AgentTreeNode, ConversationState, InspectedImage } from '../../../common/conversation/index.ts'
import type { WorkbenchRequestOf } from '../../../common/workbench/index.ts'
import { ErrorReportNotice, useAttempt } from '../../base/index.ts'
import type { OpenFile, OpenWebLink } from '../../ui/index.ts'
import { StableTimelineItem } from '../items/timeline-item.tsx'
import { MessageScroll } from '../scroll/message-scroll.tsx'
import { ReadingAnchorBoundary } from '../scroll/reading-anchor-boundary.tsx'
import { useTimelineScroll } from '../scroll/timeline-scroll.ts'
import { type ShownTurn, shownTurns } from '../turns/shown-turns.ts'
import { type RenderItem, TurnBlock } from '../turns/turn-block.tsx'
import { AgentState } from './agent-state.tsx'

export interface SubAgentHost {
  sessionId: string
  visible: boolean
  /** The panel's edge is being dragged. */
  resizing: boolean
  showReasoning: boolean
  /** Rejects with the words to show. */
  onAction: (request: WorkbenchRequestOf<'agentView' | 'agentHistory'>) => Promise<unknown>
  onInspectImage: (threadId: string, itemId: string) => Promise<InspectedImage>
  onFile: OpenFile
  onWebLink: OpenWebLink
}

export interface AgentConversation {
  node: AgentTreeNode
  state: ConversationState
}

export function SubAgentDetailView(props: SubAgentHost & AgentConversation & { selected: boolean }) {
  const { node, state, sessionId, selected, resizing, onFile, onWebLink } = props
  const { threadId } = node
  // Views of other sub-agents may be mounted at the same time, so being visible takes both an open
  // panel and the selection.
  const scroll = useTimelineScroll(threadId, props.visible && selected)
  // Memoized because `turnsOf` builds new objects on each call, and a drag or an unfolding redraws
  // the view without changing node or state.
  const turns = useMemo(() => turnsOf({ node, state }), [node, state])
  const [expanded, setExpanded] = useState<Record<string, boolean>>({})
  const history = useAttempt('记录加载未完成。')
  // A failed history request hides the conversation's own error until it is cleared.
  const error = history.error || state.error

  // The cleanup pairs the two calls: `endResize` runs when the drag ends and also if the view goes
  // away during it. Without a drag neither is called.
  useLayoutEffect(() => {
    if (!resizing) return
    scroll.beginResize()
    return scroll.endResize
  }, [scroll, resizing])

  function loadOlder() {
    // Nearing the top can be reported again while a request runs, so a second one is held back
    // here.
    if (!node.hasMoreHistory || history.pending) return
    // Comes before the request, so that the reading position is noted before older turns are put
    // above it.
    scroll.preserveHistory()
    void history.attempt(() => props.onAction({ kind: 'agentHistory', sessionId, threadId }))
  }

  const renderItem: RenderItem = shown => (
    <StableTimelineItem
      {...shown}
      onFile={onFile}
      onWebLink={onWebLink}
      onInspectImage={() => props.onInspectImage(threadId, shown.item.id)}
    />
  )

  return (
    <div className="vrd-pane" hidden={!selected}>
      <small className="vrd-agent-detail-status">
        <AgentState status={state.status} waitingInput={node.waitingInput} />
      </small>
      <MessageScroll scroll={scroll} onNearTop={loadOlder}>
        <ReadingAnchorBoundary namespace={threadId} scroll={scroll}>
          {history.pending && (
            <p role="status" className="vrd-history-status">
              正在加载更早记录…
            </p>
          )}
          {turns.map(turn => (
            <TurnBlock
              key={turn.id}
              view="sub-agent"
              turn={turn}
              threadId={threadId}
              expanded={expanded}
              renderItem={renderItem}
              onFile={onFile}
              projectRoot={state.workspace?.path}
              showReasoning={props.showReasoning}
              onExpanded={(key, open) => setExpanded(before => ({ ...before, [key]: open }))}
            />
          ))}
          {error && (
            <ErrorReportNotice role="alert" noticeKey={error}>
              {error}
            </ErrorReportNotice>
          )}
        </ReadingAnchorBoundary>
      </MessageScroll>
    </div>
  )
}

/** Only the root agent talks to the user, so a sub-agent's questions aren't shown. */
function turnsOf({ node, state }: AgentConversation): ShownTurn[] {
  const { threadId, displayName: name, hasMoreHistory } = node
  const turns = shownTurns(state, {
    hasMoreHistory,
    // Items delivered asynchronously are left out along with the questions.
    isHidden: item => item.type === 'hitl' || item.delivery === 'async',
  })
  // Copies the turns and patches and leaves the originals as they are. The added source says which
  // agent, turn and item a patch came from, as the patch alone doesn't name the agent.
  return turns.map(turn => ({
    ...turn,
    patches: turn.patches.map(item => ({
      ...item,
      summarySource: { threadId, turnId: turn.id, itemId: item.id, name },
    })),
  }))
}
