/*
 * Shows the main conversation and the sub-agents' panel side by side, or one at a time behind tabs
 * once the view is under 820 px wide. The measured width decides between the two, and both panes
 * stay mounted either way, only hidden. The stored width is clamped anew on each render, so it
 * follows the limits of the present view. Links in the conversation reach `openAgent` through the
 * provider.
 */
import { type ReactNode, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { clamp } from '../../../lib/pure/clamp.ts'
import { ResizablePanel, useMeasuredWidth, useStableCallback, useStoredNumber } from '../../base/index.ts'
import { type KnownAgents, SubAgentNameProvider, type TimelineScroll } from '../../timeline/index.ts'
import { TabList } from '../../ui/index.ts'
import { useReturnToComposer } from './use-return-to-composer.ts'
import './layout.css'

interface SubAgentSplitViewProps {
  visible: boolean
  /** The panel of the sub-agents is open. */
  open: boolean
  conversation: ReactNode
  /** The conversation's. */
  scroll?: TimelineScroll
  panel: ReactNode
  known: KnownAgents
  /** The conversation's links to its sub-agents lead here. Rejects with the words to show. */
  onAgent: (threadId: string) => Promise<void>
  onResizing?: (resizing: boolean) => void
}

/**
 * From 820 px up both minimums fit: 820 - 425 leaves 395 for the conversation, above its 360.
 */
const compactBelowPx = 820
const narrowestMainPx = 360
const narrowestPanelPx = 425

const tabs = [
  { id: 'main', label: '主对话' },
  { id: 'children', label: '子智能体' },
] as const

/** The main conversation beside the sub-agents' panel, or as two tabs where there is no room for both. */
export function SubAgentSplitView(props: SubAgentSplitViewProps) {
  const { visible, open, scroll } = props
  const view = useRef<HTMLDivElement>(null)
  const viewWidth = useMeasuredWidth(view, 1200)
  const [tab, setTab] = useState<'main' | 'children'>('children')
  const [stored, store] = useStoredNumber('vrd.agentConversationWidth', narrowestMainPx, 1600)
  const compact = viewWidth < compactBelowPx
  const tabbed = open && compact
  const split = open && !compact
  // In a view under 785 px the panel's minimum would push the maximum below 360 and turn the
  // clamp's range round.
  const max = Math.max(narrowestMainPx, viewWidth - narrowestPanelPx)
  // With nothing stored, a 1200 px view gives 480, between 360 and 775.
  const width = clamp(stored ?? Math.round(viewWidth * 0.4), narrowestMainPx, max)

  useReturnToComposer(view)

  // Called in the layout phase, so the reading position is back before the browser paints the new
  // division.
  const restore = useEffectEvent(() => scroll?.restore())
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these moves what is read.
  useLayoutEffect(() => restore(), [width, open, compact])

  const openAgent = useStableCallback(async (threadId: string) => {
    await props.onAgent(threadId)
    // Reached only once `onAgent` has succeeded. A rejection goes on to the caller and leaves the
    // tab as it is.
    setTab('children')
  })

  // Brackets a drag for the conversation's scroll and then for the parent, so each start needs its
  // end.
  function setResizing(resizing: boolean) {
    if (resizing) scroll?.beginResize()
    else scroll?.endResize()
    props.onResizing?.(resizing)
  }

  return (
    <SubAgentNameProvider known={props.known} open={openAgent}>
      <div ref={view} className="vrd-agent-split" hidden={!visible}>
        {tabbed && (
          <div className="vrd-bar">
            <TabList label="选择对话" tabs={tabs} selected={tab} onSelect={setTab} />
          </div>
        )}
        <div className="vrd-split">
          <div
            className="vrd-pane"
            hidden={tabbed && tab !== 'main'}
            style={split ? { width, flex: 'none' } : undefined}
          >
            {props.conversation}
          </div>
          {split && (
            <ResizablePanel
              label="调整主对话和子智能体宽度"
              value={width}
              min={narrowestMainPx}
              max={max}
              minContent={narrowestPanelPx}
              autoFit={false}
              onChange={store}
              onResizeStart={() => setResizing(true)}
              onResizeEnd={() => setResizing(false)}
            />
          )}
          <div className="vrd-pane" hidden={!open || (tabbed && tab !== 'children')}>
            {props.panel}
          </div>
        </div>
      </div>
    </SubAgentNameProvider>
  )
}
