/*
 * Sets the conversation beside a panel of its sub-agents. Whether there are agents comes from the
 * workbench's view, while the tab and the open flag of the session come from the page store, and
 * both must agree before the panel opens. The inner panel reads the tree itself and turns what is
 * done in it into calls on the page or its workbench.
 */
import { type ReactNode, useState } from 'react'
import { useSettingsSwitch, useStore } from '../../base/index.ts'
import { SubAgentSplitView } from '../../composer/index.ts'
import { knownAgentsOf, SubAgentPanel, type TimelineScroll } from '../../timeline/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { selectSessionId } from '../workbench/selectors.ts'

interface AgentsSplitProps {
  page: WorkspaceStore
  scroll: TimelineScroll
  visible: boolean
  children: ReactNode
}

/** The conversation, with the panel of its sub-agents once it has any. */
export function AgentsSplit({ page, scroll, visible, children }: AgentsSplitProps) {
  const { workbench } = page
  const sessionId = useStore(workbench, selectSessionId) ?? ''
  const hasAgents = useStore(workbench, ({ view }) => Boolean(view?.agentTree?.nodes.length))
  const known = useStore(workbench, ({ view }) => knownAgentsOf(view?.agentTree))
  // Open flags are kept by session id, so a session without one counts as closed.
  const isChosen = useStore(page, ({ tab, agentPanelOpen }) => tab === 'chat' && agentPanelOpen[sessionId] === true)
  // The split view reports this and the panel needs it, so it lives in their common parent.
  const [resizing, setResizing] = useState(false)
  // A closed panel stays mounted while there are agents; it merely gets `visible` as false.
  const open = hasAgents && isChosen

  return (
    <SubAgentSplitView
      visible={visible}
      open={open}
      known={known}
      scroll={scroll}
      conversation={children}
      panel={
        hasAgents && (
          <Panel key={sessionId} page={page} sessionId={sessionId} resizing={resizing} visible={visible && open} />
        )
      }
      onAgent={threadId => page.openAgent(threadId)}
      onResizing={setResizing}
    />
  )
}

interface PanelProps {
  page: WorkspaceStore
  sessionId: string
  visible: boolean
  resizing: boolean
}

function Panel({ page, ...props }: PanelProps) {
  const tree = useStore(page.workbench, ({ view }) => view?.agentTree)
  const showReasoning = useSettingsSwitch('showReasoning')
  // The parent mounts this only when the tree has nodes, but the selector may still give nothing.
  if (!tree) return null
  return (
    <SubAgentPanel
      {...props}
      tree={tree}
      showReasoning={showReasoning}
      onHide={() => page.toggleAgentPanel()}
      onAction={request => page.workbench.sessionAction(request)}
      onInspectImage={(threadId, itemId) => page.inspectImage(props.sessionId, itemId, threadId)}
      onFile={path => page.openMessageFile(path)}
      onWebLink={(url, external) => page.openMessageLink(url, external)}
    />
  )
}
