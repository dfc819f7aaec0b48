import { Fragment, type ReactNode, useMemo } from 'react'
import type { DisplayItem } from '../../../common/conversation/index.ts'
import { SubAgentActivityStrip } from '../sub-agents/activity-strip.tsx'
import { Disclosure, type Folding } from './folding.tsx'
import {
  type GroupingOptions,
  groupProcessItems,
  liveReasoningId,
  processGroupSummary,
  type TimelineEntry,
} from './process-entries.ts'

interface ProcessGroupedTimelineProps extends GroupingOptions, Folding {
  items: DisplayItem[]
  /** Makes the ids of groups unique among all turns and threads. */
  namespace: string
  settled: boolean
  running: boolean
  showReasoning: boolean
  /** Stands between the user's message and the agent's first response. */
  beforeResponse?: ReactNode
  render: (item: DisplayItem) => ReactNode
}

export function ProcessGroupedTimeline(props: ProcessGroupedTimelineProps) {
  const { items, namespace, disabled, subAgentActivities, showReasoning } = props
  const liveId = liveReasoningId(items, props.running)
  const entries = useMemo(() => {
    const shown = items.filter(({ id, type }) => showReasoning || type !== 'reasoning' || id === liveId)
    return groupProcessItems(shown, namespace, { disabled, subAgentActivities })
  }, [items, namespace, disabled, subAgentActivities, showReasoning, liveId])
  const firstResponse = entries.find(({ items: [first] }) => first.type !== 'userMessage')

  const render = (item: DisplayItem) =>
    item.id === liveId && !showReasoning ? (
      <p className="vrd-reasoning-state" role="status">
        思考中…
      </p>
    ) : (
      props.render(item)
    )

  return entries.map(entry => (
    <Fragment key={entry.id}>
      {entry === firstResponse && props.beforeResponse}
      <Entry {...props} entry={entry} render={render} />
    </Fragment>
  ))
}

function Entry({
  entry,
  settled,
  expanded,
  onExpanded,
  render,
}: ProcessGroupedTimelineProps & { entry: TimelineEntry }) {
  const { id, kind, items } = entry
  const open = expanded[id] ?? false
  const toggle = (opened: boolean) => onExpanded(id, opened)
  if (kind === 'activity')
    return <SubAgentActivityStrip items={items} settled={settled} open={open} onToggle={toggle} />

  // The rows of a closed group stay empty: only their marks are needed, to find an item in it.
  const rows = items.map(item => (
    <div key={item.id} data-timeline-item-id={item.id} data-item-type={item.type}>
      {(kind === 'item' || open) && render(item)}
    </div>
  ))
  if (kind === 'item') return rows
  return (
    <Disclosure
      className="vrd-process-group"
      data-manual-expand="true"
      summary={processGroupSummary(items)}
      open={open}
      onToggle={toggle}
    >
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: It has to take the focus for the keys to scroll it. */}
      <section className="vrd-process-group-list" aria-label="工具调用记录" tabIndex={0}>
        {rows}
      </section>
    </Disclosure>
  )
}
