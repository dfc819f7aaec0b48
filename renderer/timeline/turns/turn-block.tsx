/*
 * Puts together the block of one turn: the timeline of its items, the execution section, the
 * changed files, the bar for the final answers and the clock. `TurnFrame` decides whether the
 * contents are drawn at all. The open state of every part comes from the host through `expanded`
 * and goes back through `onExpanded`, so nothing is kept here. What appears depends on the view
 * and on whether the turn is running or settled.
 */
import { memo, type ReactNode } from 'react'
import { type DisplayItem, selectFinalAnswers } from '../../../common/conversation/index.ts'
import type { OpenFile } from '../../ui/index.ts'
import { AnswerBar, type AnswerHost } from '../answer/answer-bar.tsx'
import { TurnChangeSummary } from '../changes/turn-change-summary.tsx'
import type { TimelineItemProps } from '../items/timeline-item-props.ts'
import { TurnExecutionSection } from '../outcome/turn-execution-section.tsx'
import type { Folding } from './folding.tsx'
import { ProcessGroupedTimeline } from './process-grouped-timeline.tsx'
import type { ShownTurn } from './shown-turns.ts'
import { TurnFrame } from './turn-frame.tsx'
import { TurnTiming } from './turn-timing.tsx'

export type RenderItem = (props: Pick<TimelineItemProps, 'item' | 'streaming' | 'expanded' | 'onExpanded'>) => ReactNode

interface TurnBlockProps extends Folding {
  turn: ShownTurn
  /**
   * Together with the turn's id it forms the namespace for group ids, so groups of different
   * threads don't share an open state.
   */
  threadId: string
  /** The main conversation shows more at once: its clock stands above the response, and short lists are open. */
  view: 'main' | 'cloud' | 'sub-agent'
  /** Whose answers these are. A sub-agent gives the user none. */
  answerHost?: AnswerHost
  projectRoot?: string
  showReasoning: boolean
  renderItem: RenderItem
  onFile: OpenFile
}

/** Hosts keep their callbacks stable: then a token redraws only its own turn. */
export const TurnBlock = memo(function TurnBlock(props: TurnBlockProps) {
  return (
    <TurnFrame turn={props.turn}>
      <TurnContents {...props} />
    </TurnFrame>
  )
})

function TurnContents(props: TurnBlockProps) {
  const { turn, answerHost, expanded, onExpanded, onFile } = props
  // `running` drives the live clock and the streaming of items, while `settled` admits the change
  // summary and the closing clock of the main view.
  const { running, settled, timing } = turn
  const isMain = props.view === 'main'
  const folding = { expanded, onExpanded }
  // Without a host the list is empty and no answer bar is drawn.
  const answers = answerHost ? selectFinalAnswers(turn) : []

  // An item streams only while its turn runs and it isn't completed itself. Its entry in
  // `expanded` may be undefined, which is passed on as it is and differs from an explicit false.
  const render = (item: DisplayItem) =>
    props.renderItem({
      item,
      streaming: running && item.status !== 'completed',
      expanded: expanded[item.id],
      // Items and groups share one record: items use their bare id, tool groups a prefixed one.
      onExpanded: open => onExpanded(item.id, open),
    })

  // The main view has its clock before the first response while running, and at the end once
  // settled. The other views have it at the end throughout. Tool calls stay unfolded in the main
  // view as long as a partial turn isn't settled.
  return (
    <>
      <ProcessGroupedTimeline
        items={turn.shownItems}
        namespace={`${props.threadId}:${turn.id}`}
        disabled={isMain && turn.partial && !settled}
        subAgentActivities={props.view !== 'sub-agent'}
        settled={settled}
        running={running}
        showReasoning={props.showReasoning}
        beforeResponse={isMain && running && <TurnTiming timing={timing} live />}
        render={render}
        {...folding}
      />
      <TurnExecutionSection turn={turn} onFile={onFile} {...folding} />
      {settled && turn.patches.length > 0 && (
        <TurnChangeSummary
          turn={turn}
          projectRoot={props.projectRoot}
          defaultCollapsed={!isMain}
          onFile={onFile}
          {...folding}
        />
      )}
      {answerHost && answers.length > 0 && (
        <AnswerBar
          {...answerHost}
          turnId={turn.id}
          itemIds={answers.map(({ id }) => id)}
          text={answers.map(({ text }) => text).join('\n\n')}
        />
      )}
      {(settled || !isMain) && <TurnTiming timing={timing} live={running} />}
    </>
  )
}
