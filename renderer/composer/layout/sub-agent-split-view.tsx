import { type ReactNode, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { clamp } from '../../../lib/pure/clamp.ts'
import { ResizablePanel, useMeasuredWidth, useStoredNumber } from '../../base/index.ts'
import type { ResizeListeners } from './reading-position-keeper.ts'
import './layout.css'

interface SubAgentSplitViewProps extends ResizeListeners {
  visible: boolean
  /** The panel of the sub-agents is open. */
  open: boolean
  conversation: ReactNode
  panel: ReactNode
  /** Grows with each wish to see the panel, which then comes to the front of the tabs. */
  panelRequests: number
  onResizing?: (resizing: boolean) => void
}

const compactBelowPx = 820
const narrowestMainPx = 360
const narrowestPanelPx = 425

const tabs = [
  ['main', '主对话'],
  ['children', '子智能体'],
] as const

/** The main conversation beside the sub-agents' panel, or as two tabs where there is no room for both. */
export function SubAgentSplitView(props: SubAgentSplitViewProps) {
  const { visible, open, panelRequests } = props
  const view = useRef<HTMLDivElement>(null)
  const viewWidth = useMeasuredWidth(view, 1200)
  const [chosen, choose] = useState<{ tab: 'main' | 'children'; after: number }>()
  const [stored, store] = useStoredNumber('vrd.agentConversationWidth', narrowestMainPx, 1600)
  const tab = chosen?.after === panelRequests ? chosen.tab : 'children'
  const compact = viewWidth < compactBelowPx
  const tabbed = open && compact
  const split = open && !compact
  const max = Math.max(narrowestMainPx, viewWidth - narrowestPanelPx)
  const width = clamp(stored ?? Math.round(viewWidth * 0.4), narrowestMainPx, max)

  const onResize = useEffectEvent(() => props.onResize?.())
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these moves what is read.
  useLayoutEffect(() => onResize(), [width, open, compact])

  function setResizing(resizing: boolean) {
    if (resizing) props.onResizeStart?.()
    else props.onResizeEnd?.()
    props.onResizing?.(resizing)
  }

  return (
    <div ref={view} className="vrd-agent-split" hidden={!visible}>
      {tabbed && (
        <div className="vrd-bar">
          <div role="tablist" aria-label="选择对话">
            {tabs.map(([name, label]) => (
              <button
                key={name}
                type="button"
                role="tab"
                aria-selected={tab === name}
                onClick={() => choose({ tab: name, after: panelRequests })}
              >
                {label}
              </button>
            ))}
          </div>
        </div>
      )}
      <div className="vrd-split">
        <div className="vrd-pane" hidden={tabbed && tab !== 'main'} style={split ? { width, flex: 'none' } : undefined}>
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
  )
}
