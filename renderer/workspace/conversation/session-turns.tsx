import { memo, useState } from 'react'
import { type DisplayItem, groupTurns, selectFinalAnswers, type TurnGroup } from '../../../common/conversation/index.ts'
import { asyncAnswerMessages } from '../../../common/questions/index.ts'
import { keepUnchanged, useStore } from '../../base/index.ts'
import { AnswerBar, StableTimelineItem } from '../../timeline/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { selectRunning } from '../workbench/selectors.ts'
import type { WorkbenchState } from '../workbench/workbench-store.ts'

interface OfSession {
  page: WorkspaceStore
  sessionId: string
}

interface ShownTurn extends TurnGroup {
  running: boolean
  /** Without those that are told elsewhere: answers with their question, changed and delivered files at the end. */
  shownItems: DisplayItem[]
}

export function SessionTurns({ page, sessionId }: OfSession) {
  const [selectTurns] = useState(turnSelector)
  const turns = useStore(page.workbench, selectTurns)
  const hasMore = useStore(page.workbench, ({ view }) => view?.hasMoreHistory)
  const loading = useStore(page.history, state => state.loading)

  if (turns.length === 0) return <p className="vrd-conversation-hint">描述希望在当前项目完成的任务。</p>
  return (
    <>
      <p role="status" className="vrd-conversation-note vrd-history-status">
        {loading ? '正在加载更早记录…' : !hasMore && '已显示全部记录'}
      </p>
      {turns.map(turn => (
        <Turn key={turn.id} page={page} sessionId={sessionId} turn={turn} />
      ))}
    </>
  )
}

const Turn = memo(function Turn({ page, sessionId, turn }: OfSession & { turn: ShownTurn }) {
  const answers = selectFinalAnswers(turn)
  return (
    <article className="vrd-turn">
      {turn.shownItems.map(item => (
        <StableTimelineItem
          key={item.id}
          item={item}
          streaming={turn.running && item.status !== 'completed'}
          onFile={path => page.openFile(path)}
          onWebLink={url => page.openLink(url)}
          onAttachment={attachmentId => page.openAttachment({ sessionId, itemId: item.id, attachmentId })}
          onInspectImage={() => page.inspectImage(sessionId, item.id)}
        />
      ))}
      {answers.length > 0 && <AnswerBar text={answers.map(({ text }) => text).join('\n\n')} />}
    </article>
  )
})

/** Groups only when the view has changed, never for a key, and keeps the turns that are as they were. */
function turnSelector(): (state: WorkbenchState) => ShownTurn[] {
  let view: WorkbenchState['view'] = null
  let turns: ShownTurn[] = []
  return state => {
    if (state.view !== view) turns = keepUnchanged(turns, turnsOf(state))
    view = state.view
    return turns
  }
}

function turnsOf(workbench: WorkbenchState): ShownTurn[] {
  const { state, hasMoreHistory } = workbench.view ?? {}
  if (!state) return []
  const answers = asyncAnswerMessages(state.items, state.interactions)
  return groupTurns(state, hasMoreHistory).map(turn => ({
    ...turn,
    running: selectRunning(workbench) && turn.id === state.turnId,
    shownItems: turn.items.filter(item => !answers.has(item.id) && item.type !== 'fileChange' && !item.deliverables),
  }))
}
