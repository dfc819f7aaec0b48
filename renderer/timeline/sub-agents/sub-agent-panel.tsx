/*
 * Shows the session's sub-agents as a grouped list, or the conversation of the selected one. The
 * selection isn't kept here: a click sends an `agentView` request through `onAction`, and the
 * panel changes when a new `tree` comes back in. The same request reports whether the panel is
 * being looked at. Conversations that were opened stay mounted, and `hidden` switches between them
 * and the list.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { type AgentTreeNode, type AgentTreeView, isActiveStatus } from '../../../common/conversation/index.ts'
import { ErrorReportNotice, useAttempt } from '../../base/index.ts'
import { CloseButton, IconButton, RowButton } from '../../ui/index.ts'
import { AgentSymbolGlyph } from '../symbols/agent-symbol-glyph.tsx'
import { AgentState } from './agent-state.tsx'
import { type AgentConversation, SubAgentDetailView, type SubAgentHost } from './sub-agent-detail-view.tsx'
import { subTaskProgress } from './sub-task-progress.ts'
import './sub-agents.css'

interface SubAgentPanelProps extends SubAgentHost {
  tree: AgentTreeView
  onHide: () => void
}

/** The session's sub-agents, and the conversation of the one that is selected. */
export function SubAgentPanel({ tree, onHide, ...host }: SubAgentPanelProps) {
  const { sessionId, visible, onAction } = host
  const { nodes, selectedThreadId } = tree
  // Undefined as well when the selected thread isn't among the nodes. The header and the list then
  // behave as if nothing were selected.
  const selected = nodes.find(({ threadId }) => threadId === selectedThreadId)
  const conversations = useKeptConversations(tree, selected)
  const { error, choose } = useAttempt('子任务暂时无法打开。')
  // A failed click takes precedence over an error of the tree, since there is room for one notice.
  const notice = error || tree.error
  // `null` leads back to the list. `observed` goes along with a selection too, which is why a new
  // one needs no separate report.
  const select = (threadId: string | null) => onAction({ kind: 'agentView', sessionId, threadId, observed: visible })

  // While a sub-agent is looked at, its messages count as read. A report that is lost only leaves them unread. A new
  // selection needs none: of two that overlap, each report would call its own back, without end.
  const report = useEffectEvent((isSeen: boolean) => {
    // A hidden panel without a selection has nothing to report. With one it still reports, so that
    // `observed` turns false when the panel is hidden.
    if (isSeen || selectedThreadId) select(selectedThreadId).catch(() => {})
  })
  // `visible` is the sole dependency by intent. The effect event reads the current selection when
  // it runs, without a changed selection setting it off.
  useEffect(() => report(visible), [visible])

  return (
    <section id="vrd-agent-panel" className="vrd-pane vrd-agent-panel" aria-label="子智能体">
      <header className="vrd-bar">
        {selected ? (
          <>
            <IconButton
              icon="ArrowLeft"
              label="返回子智能体列表"
              title="返回"
              onClick={() => choose(() => select(null))}
            />
            <AgentSymbolGlyph identity={tree.symbolsByThreadId[selected.threadId]} size={24} />
            <h2 title={selected.displayName}>{selected.displayName}</h2>
          </>
        ) : (
          <ListHeading nodes={nodes} />
        )}
        <span className="vrd-spacer" />
        <CloseButton
          label="关闭子智能体面板"
          title="关闭"
          aria-expanded
          aria-controls="vrd-agent-panel"
          onClick={onHide}
        />
      </header>
      {notice && (
        <ErrorReportNotice role="alert" flush noticeKey={notice}>
          {notice}
        </ErrorReportNotice>
      )}
      <div className="vrd-agent-node-list" hidden={selected !== undefined}>
        {nodes.length === 0 && !tree.error && <small>主智能体派发任务后，执行进度会显示在这里。</small>}
        <NodeGroups tree={tree} onSelect={threadId => choose(() => select(threadId))} />
      </div>
      {conversations.map(conversation => {
        // The thread id is the key, so a view keeps its scroll position and unfolded entries when
        // the selection moves on.
        const { threadId } = conversation.node
        return (
          <SubAgentDetailView key={threadId} {...host} {...conversation} selected={threadId === selectedThreadId} />
        )
      })}
    </section>
  )
}

/** Those that were shown once stay drawn, so that going back and forth loses neither place nor open items. */
function useKeptConversations({ nodes, selectedState: state }: AgentTreeView, node?: AgentTreeNode) {
  const [kept, setKept] = useState<Record<string, AgentConversation>>({})
  // Undefined for a sub-agent opened for the first time, which makes the comparison below fail and
  // stores it.
  const last = node && kept[node.threadId]
  // Sets state while rendering, which React answers by rendering again at once. The identity
  // checks end that: after the update both match, so it must store exactly the `node` and `state`
  // compared here. While the selected state hasn't arrived, nothing is written and an earlier copy
  // stays on show.
  if (node && state && (last?.node !== node || last.state !== state)) {
    setKept({ ...kept, [node.threadId]: { node, state } })
  }
  // Going by `nodes` keeps the tree's order and drops agents that have left it. With nodes a, b, c
  // and visits to c and a, the result is a, c.
  return nodes.flatMap(({ threadId }) => kept[threadId] ?? [])
}

function ListHeading({ nodes }: { nodes: AgentTreeNode[] }) {
  // Counted over the whole tree, not per group. The line is left out while there are no nodes,
  // when the list shows a hint instead.
  const progress = subTaskProgress(nodes)
  return (
    <>
      <h2>子智能体</h2>
      {nodes.length > 0 && (
        <small role="status" aria-label="子任务进度" title={progress}>
          {progress}
        </small>
      )}
    </>
  )
}

/**
 * The order here is the order of the sections on screen, and `groupOf` may return nothing but
 * these titles.
 */
const groupTitles = ['待协调', '运行中', '已结束与就绪'] as const

function groupOf({ waitingInput, status }: AgentTreeNode): (typeof groupTitles)[number] {
  // Checked before the status, so an agent that is running but waits for input is listed once,
  // under the first title.
  if (waitingInput) return '待协调'
  return isActiveStatus(status) ? '运行中' : '已结束与就绪'
}

function NodeGroups({ tree, onSelect }: { tree: AgentTreeView; onSelect: (threadId: string) => void }) {
  return groupTitles.map(title => {
    // Filtering keeps the tree's order within a group. With two running agents and one completed,
    // the headings count 2 and 1, and the empty first group isn't drawn.
    const nodes = tree.nodes.filter(node => groupOf(node) === title)
    if (nodes.length === 0) return null
    return (
      <section key={title}>
        <h3 className="vrd-row-heading">{`${title} · ${nodes.length}`}</h3>
        {nodes.map(({ threadId, displayName, status, waitingInput, preview, unread }) => (
          <RowButton
            key={threadId}
            className="vrd-agent-node"
            data-lines="2"
            mark={<AgentSymbolGlyph identity={tree.symbolsByThreadId[threadId]} />}
            value={
              unread > 0 && (
                <span className="vrd-count" role="img" aria-label={`${unread} 条未读`}>
                  {unread}
                </span>
              )
            }
            onClick={() => onSelect(threadId)}
          >
            <span>{displayName}</span>
            <small>
              <AgentState status={status} waitingInput={waitingInput} />
              {preview && ` · ${preview}`}
            </small>
          </RowButton>
        ))}
      </section>
    )
  })
}
