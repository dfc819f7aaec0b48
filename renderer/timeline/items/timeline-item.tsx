import { memo } from 'react'
import { RenderErrorBoundary, useStableCallback } from '../../base/index.ts'
import { AgentMessage, UserMessage } from './messages/message-item.tsx'
import { ProcessItem } from './process-item.tsx'
import { SelectionStableBoundary } from './selection-stable-boundary.tsx'
import type { TimelineItemProps } from './timeline-item-props.ts'

/**
 * One item of a conversation. It is drawn again only when its item is another object or its state differs, so a host
 * may make the callbacks anew each time.
 */
export function StableTimelineItem(props: TimelineItemProps) {
  const callbacks = {
    onExpanded: useStableCallback(props.onExpanded),
    onFile: useStableCallback(props.onFile),
    onWebLink: useStableCallback(props.onWebLink),
    onInspectImage: useStableCallback(props.onInspectImage),
    onAttachment: useStableCallback(props.onAttachment),
  }
  return <GuardedItem {...props} {...callbacks} />
}

const GuardedItem = memo(function GuardedItem(props: TimelineItemProps) {
  return (
    <SelectionStableBoundary releaseKey={props.expanded}>
      <RenderErrorBoundary scope="page" title="此条记录暂时无法显示" resetKey={props.item}>
        <TimelineItemView {...props} />
      </RenderErrorBoundary>
    </SelectionStableBoundary>
  )
})

function TimelineItemView(props: TimelineItemProps) {
  const { type } = props.item
  if (type === 'userMessage') return <UserMessage {...props} />
  if (type === 'agentMessage' || type === 'plan') return <AgentMessage {...props} />
  return (
    <div className="vrd-stream-item vrd-process-item">
      <ProcessItem {...props} />
    </div>
  )
}
