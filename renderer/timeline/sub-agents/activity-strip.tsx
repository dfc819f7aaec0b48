/*
 * Draws a run of sub-agent actions as a strip of buttons, plain labels and wait timers, with a
 * foldable list of records below. The labels and thread ids come from the pure functions in
 * `activity-labels.ts`, the names and the way to open a conversation from the context. A click
 * goes through `openAgent`, whose attempt supplies the busy mark and the error under the strip.
 * Whether the records are unfolded is up to the parent.
 */
import { useState } from 'react'
import type { DisplayItem } from '../../../common/conversation/index.ts'
import { useAttempt, useNow } from '../../base/index.ts'
import { Button, InlineError } from '../../ui/index.ts'
import { ToolDetails } from '../items/tools/tool-details.tsx'
import { AgentSymbolGlyph } from '../symbols/agent-symbol-glyph.tsx'
import { formatCountdown } from '../turns/durations.ts'
import { Disclosure } from '../turns/folding.tsx'
import {
  actionNote,
  isToldByNeighbour,
  isUnderWay,
  kindOf,
  plainActionLabel,
  subAgentActionLabel,
  threadsOf,
  titleWithStatus,
} from './activity-labels.ts'
import { agentNameOf, openingFailedText, useSubAgentNames } from './agent-names.tsx'
import './sub-agents.css'

interface SubAgentActivityStripProps {
  items: DisplayItem[]
  settled: boolean
  /** The list of records. */
  open: boolean
  onToggle: (open: boolean) => void
}

/**
 * `folded` holds `open` and `onToggle`, which go on to the `Disclosure` as they are. Its records
 * are drawn only while it is open, so a folded strip costs no tool details.
 */
export function SubAgentActivityStrip({ items, settled, ...folded }: SubAgentActivityStripProps) {
  const names = useSubAgentNames()
  const { pending, error, choose } = useAttempt(openingFailedText)
  // One attempt serves all buttons, so `pending` alone can't tell which was clicked. The busy mark
  // needs this thread id as well.
  const [opening, setOpening] = useState('')
  // Waits have a timer in the strip and no record. With nothing but waits, the list of records is
  // left out altogether.
  const records = items.filter(item => kindOf(item) !== 'wait')

  function openAgent(threadId: string) {
    void choose(() => {
      setOpening(threadId)
      return names.open(threadId)
    })
  }

  // `position` comes from `flatMap` over `items`, the list that `isToldByNeighbour` is given too.
  // Filtering `items` before the map would make the two disagree.
  function drawAction(item: DisplayItem, position: number) {
    if (kindOf(item) === 'wait') return <SubAgentWaitTimer key={item.id} item={item} settled={settled} />
    const threads = threadsOf(item)
    if (threads.length === 0) {
      return (
        <span key={item.id} className="vrd-agent-activity-label" data-timeline-item-id={item.id}>
          {plainActionLabel(item)}
        </span>
      )
    }
    // One item can give several buttons: a call to threads a and b gives two, so the key joins
    // item and thread. It gives none if a neighbour tells of its threads.
    return threads
      .filter(threadId => !isToldByNeighbour(items, position, threadId))
      .map(threadId => (
        <ActionButton
          key={`${item.id}:${threadId}`}
          item={item}
          threadId={threadId}
          busy={pending && opening === threadId}
          onOpen={() => openAgent(threadId)}
        />
      ))
  }

  return (
    <section className="vrd-subagent-activities" aria-label="子智能体活动">
      <fieldset className="vrd-subagent-activity-strip" aria-label="打开子智能体对话">
        {items.flatMap(drawAction)}
      </fieldset>
      {error && <InlineError>{error}</InlineError>}
      {records.length > 0 && (
        <Disclosure className="vrd-subagent-activity-records" summary="活动记录" {...folded}>
          {folded.open &&
            records.map(item => (
              <div key={item.id} className="vrd-process-detail">
                <b>{titleWithStatus(item, item.text)}</b>
                <ToolDetails item={item} />
              </div>
            ))}
        </Disclosure>
      )}
    </section>
  )
}

interface ActionButtonProps {
  item: DisplayItem
  threadId: string
  busy: boolean
  onOpen: () => void
}

function ActionButton({ item, threadId, busy, onOpen }: ActionButtonProps) {
  const { known } = useSubAgentNames()
  // The recorded path serves as a fallback name until the thread is known.
  const label = subAgentActionLabel(item, agentNameOf(known, threadId, item.subAgentActivity?.agentPath))
  const note = actionNote(item)
  return (
    <Button
      variant="ghost"
      className="vrd-agent-activity-button"
      title={label}
      aria-label={label}
      aria-busy={busy}
      data-timeline-item-id={item.id}
      data-agent-thread={threadId}
      onClick={onOpen}
    >
      <AgentSymbolGlyph identity={known[threadId]?.symbol} size={16} />
      <span>{label}</span>
      {note && <small>{note}</small>}
    </Button>
  )
}

/**
 * A wait under way with a deadline counts down. Without one it reads as waiting, or as ended once
 * the strip is settled, even if the item itself was never closed. A wait that is over shows its
 * tool's status.
 */
function SubAgentWaitTimer({ item, settled }: { item: DisplayItem; settled: boolean }) {
  const isWaiting = isUnderWay(item)
  // Left undefined once the strip is settled, which stops the countdown of a wait that still
  // claims to be in progress.
  const deadline = isWaiting && !settled ? item.collabToolCall?.waitDeadlineAt : undefined
  const now = useNow(deadline !== undefined)
  const waitingText = settled ? '已结束' : '等待中'
  return (
    <div className="vrd-agent-wait" data-timeline-item-id={item.id}>
      等待子智能体
      {deadline === undefined ? (
        <span className="vrd-agent-wait-status">
          {isWaiting ? waitingText : item.toolDisplay?.status || '状态未确认'}
        </span>
      ) : (
        <span className="vrd-agent-wait-status" role="timer" title="本次等待的最长剩余时间">
          {formatCountdown(deadline, now)}
        </span>
      )}
    </div>
  )
}
