/*
 * Shows a whole sample conversation: the timeline, the popovers for the running turn, the waiting
 * views and the sub-agent panel. The turns, the plan and the known agents are derived once from
 * the sample data, and the page adds only the state a user can change. Opening a sub-agent by its
 * name and choosing one in the panel set the same selection. Files, links and forwarded answers go
 * nowhere; their value is written to an output instead.
 */
import { useState } from 'react'
import {
  CompactionRow,
  CurrentPlanPopover,
  currentPlanOf,
  knownAgentsOf,
  LiveChangesPopover,
  type RenderItem,
  StableTimelineItem,
  SubAgentNameProvider,
  SubAgentPanel,
  shownTurns,
  TurnBlock,
} from '../../../renderer/timeline/index.ts'
import { Section } from '../../../renderer/ui/index.ts'
import { sampleTree } from './sample-agents.ts'
import { sampleConversation } from './sample-conversation.ts'
import { WaitingViews } from './waiting-views.tsx'

/**
 * The summary of the agent tree is passed along so that the turn `delegated` can be matched with
 * what its sub-agents did.
 */
const turns = shownTurns(sampleConversation, { summary: sampleTree.summary })
const runningTurn = turns.find(({ running }) => running)
/**
 * Plan and running turn may both be missing, so the popovers below are drawn only if there is one.
 */
const plan = currentPlanOf(sampleConversation)
const known = knownAgentsOf(sampleTree)
const projectRoot = sampleConversation.workspace?.path

/**
 * Compaction gets a row of its own, and every other item goes to the standard view. Being defined
 * outside the component, the function stays the same between renders.
 */
const renderItem: RenderItem = props =>
  props.item.type === 'contextCompaction' ? (
    <CompactionRow running={props.streaming} />
  ) : (
    <StableTimelineItem {...props} />
  )

/** A turn for each way of ending, one with sub-agents and one that runs. Only the first shows its reasoning. */
export function ConversationPage() {
  // Holds only the keys that have been toggled. The update builds on the state before it, so that
  // two changes in quick succession don't lose one another.
  const [expanded, setExpanded] = useState<Record<string, boolean>>({})
  // Replaces the selection in the sample tree; hiding the panel sets it back to null.
  const [selectedThreadId, select] = useState<string | null>(null)
  // The last path, address or turn id that was opened, shown so that a click has a visible result.
  const [opened, setOpened] = useState('')
  return (
    <SubAgentNameProvider known={known} open={async threadId => select(threadId)}>
      <div className="gallery-conversation">
        <output aria-label="打开了">{opened}</output>
        <div className="vrd-timeline">
          {turns.map((turn, position) => (
            <TurnBlock
              key={turn.id}
              view="main"
              threadId="s1"
              answerHost={{ sessionId: 's1', revision: 1, onForward: ({ turnId }) => setOpened(turnId) }}
              turn={turn}
              expanded={expanded}
              renderItem={renderItem}
              projectRoot={projectRoot}
              showReasoning={position === 0}
              onExpanded={(key, open) => setExpanded(before => ({ ...before, [key]: open }))}
              onFile={setOpened}
            />
          ))}
        </div>
        <Section heading="本轮进展">
          <div className="gallery-row">
            {plan && <CurrentPlanPopover value={plan} />}
            {runningTurn && <LiveChangesPopover turn={runningTurn} projectRoot={projectRoot} />}
          </div>
        </Section>
        <WaitingViews />
        <Section heading="子智能体面板">
          <div className="gallery-frame">
            <SubAgentPanel
              tree={{ ...sampleTree, selectedThreadId }}
              sessionId="s1"
              visible
              resizing={false}
              showReasoning
              onAction={async ({ threadId }) => select(threadId)}
              onInspectImage={() => Promise.reject(new Error('此条记录未提供图像。'))}
              onFile={setOpened}
              onWebLink={setOpened}
              onHide={() => select(null)}
            />
          </div>
        </Section>
      </div>
    </SubAgentNameProvider>
  )
}
