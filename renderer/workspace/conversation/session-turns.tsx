/*
 * Turns a conversation's state into a list of turn blocks and places the recovery banner among
 * them. `useTurns` groups the items and reuses the objects of unchanged turns, while the memoized
 * callbacks and expansion keep the other props stable. Together these let a block be skipped when
 * nothing in it has changed, which matters because a running answer brings new states all the
 * time. Items are drawn through `SessionItem`, and actions go back to `page`.
 */
import { Fragment, useMemo, useState } from 'react'
import type { ConversationState, RecoveryRecord } from '../../../common/conversation/index.ts'
import { asyncAnswerMessages } from '../../../common/questions/index.ts'
import type { WorkbenchView } from '../../../common/workbench/index.ts'
import { keepUnchanged, useSettingsSwitch, useStore } from '../../base/index.ts'
import {
  type AnswerHost,
  ConnectionRecoveryBanner,
  type RenderItem,
  type ShownTurn,
  shownTurns,
  type TimelineScroll,
  TurnBlock,
} from '../../timeline/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { selectProjectRoot } from '../workbench/selectors.ts'
import { SessionItem } from './session-item.tsx'

interface SessionTurnsProps {
  page: WorkspaceStore
  scroll: TimelineScroll
  view: WorkbenchView
  state: ConversationState
  sessionId: string
  archived: boolean
  /** A session opens at its end, so its first frame does without the elements of the earlier turns. */
  drawsAll: boolean
}

/** Enough to fill a tall window with the shortest. */
const turnsInFirstFrame = 16

export function SessionTurns({ page, scroll, view, state, sessionId, archived, drawsAll }: SessionTurnsProps) {
  // Without a limit all turns are made. In the first frame of a session only the latest 16 are.
  const turns = useTurns(view, state, drawsAll ? undefined : turnsInFirstFrame)
  const projectRoot = useStore(page.workbench, selectProjectRoot)
  const showReasoning = useSettingsSwitch('showReasoning')
  const stored = view.draft.expanded
  const edited = useStore(page.viewState, ({ flags }) => flags[sessionId])
  // The user's changes in this view win over the stored ones: stored `{a: true}` with edited `{a:
  // false}` gives `a: false`. The merged object stays the same until one of the two changes.
  const expanded = useMemo(() => ({ ...stored, ...edited }), [stored, edited])
  // New functions on each draw would make every turn look changed, so they are renewed only when
  // the page, scroll keeper, session or archived flag is another one.
  const callbacks = useMemo(() => {
    const renderItem: RenderItem = shown => (
      <SessionItem page={page} scroll={scroll} sessionId={sessionId} archived={archived} {...shown} />
    )
    const answerHost: AnswerHost = {
      sessionId,
      revision: page.accountRevision,
      onForward: answer => page.share({ sessionId, answer }),
    }
    return {
      renderItem,
      answerHost,
      onFile: (path: string) => page.openMessageFile(path),
      onExpanded: (key: string, open: boolean) => page.viewState.update(sessionId, { [key]: open }),
    }
  }, [page, scroll, sessionId, archived])

  const { recovery } = state
  // Placed after the turn it belongs to, or after the whole list if that turn isn't among those
  // shown.
  const banner = recovery && <Recovery page={page} sessionId={sessionId} recovery={recovery} />
  return (
    <>
      {turns.map(turn => (
        <Fragment key={turn.id}>
          <TurnBlock
            view="main"
            threadId={sessionId}
            turn={turn}
            projectRoot={projectRoot}
            showReasoning={showReasoning}
            expanded={expanded}
            {...callbacks}
          />
          {recovery?.turnId === turn.id && banner}
        </Fragment>
      ))}
      {/* Also for a turn that has left no item: the banner has the only way to go on. */}
      {!turns.some(({ id }) => id === recovery?.turnId) && banner}
    </>
  )
}

/** A turn that is as it was stays the same object, and so isn't drawn again. */
function useTurns(
  { hasMoreHistory, agentTree }: WorkbenchView,
  state: ConversationState,
  latest?: number,
): ShownTurn[] {
  // A mutable holder for the previous result, written without causing a draw. The parent gives
  // this component the session as its key, so turns of one session are never compared with those
  // of another.
  const [last] = useState({ turns: [] as ShownTurn[] })
  const summary = agentTree?.summary
  return useMemo(() => {
    // Messages that only carried an answer are hidden, as the answer is shown with its question.
    const answers = asyncAnswerMessages(state.items, state.interactions)
    const turns = shownTurns(state, { hasMoreHistory, summary, latest, isHidden: ({ id }) => answers.has(id) })
    // Compares with the previous turns and stores the result as the basis for the next comparison.
    // Returning `turns` directly would give every block a new object.
    last.turns = keepUnchanged(last.turns, turns)
    return last.turns
  }, [last, state, hasMoreHistory, summary, latest])
}

function Recovery({
  page,
  sessionId,
  recovery,
}: {
  page: WorkspaceStore
  sessionId: string
  recovery: RecoveryRecord
}) {
  // Both ways out go through the workbench: one stops the session's task, the other connects it
  // again.
  const { workbench } = page
  return (
    <ConnectionRecoveryBanner
      recovery={recovery}
      busy={useStore(workbench, ({ busy }) => busy)}
      onStop={() => workbench.execute({ kind: 'stop', sessionId })}
      onRetry={() => workbench.execute({ kind: 'taskReconnect', sessionId })}
    />
  )
}
