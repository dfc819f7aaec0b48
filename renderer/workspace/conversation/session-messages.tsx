/*
 * Lays out the open session from top to bottom: history status, turns, model activity, waiting
 * messages, approvals and notices. It subscribes to the whole view and hands its parts down, all
 * inside a boundary that keeps the reading position. A jump that had to wait for older records is
 * finished here, once they have been drawn.
 */
import { useLayoutEffect } from 'react'
import { useAfterFirstFrame, useStore } from '../../base/index.ts'
import { useArchivedSession } from '../../composer/index.ts'
import {
  ModelActivityLine,
  PendingSteerList,
  ReadingAnchorBoundary,
  shownModelActivity,
  type TimelineScroll,
} from '../../timeline/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { ConversationNotices } from './conversation-notices.tsx'
import { PendingApprovals } from './pending-approvals.tsx'
import { SessionTurns } from './session-turns.tsx'
import { jumpToLoadedMessage } from './use-conversation-scroll.ts'

/** Redraws with every view, so that the boundary brackets each change. The turns that didn't change stay. */
export function SessionMessages({ page, scroll }: { page: WorkspaceStore; scroll: TimelineScroll }) {
  const { workbench, history } = page
  const view = useStore(workbench, state => state.view)
  const archived = useArchivedSession(view)
  const { loading, pendingJump } = useStore(history)
  // False for the first frame of a session, which lets `SessionTurns` begin with the latest turns
  // and add the others afterwards.
  const drawsAll = useAfterFirstFrame(view?.state && view.sessionId)

  // Has no dependency list, so a pending jump is tried again after every draw. It ends only when
  // the message was found; until then the request stays for the next one.
  useLayoutEffect(() => {
    if (pendingJump && jumpToLoadedMessage(page, scroll, pendingJump.id)) history.endJump()
  })

  // Must stay below the hooks, which have to run in the same order on every draw.
  if (!view?.sessionId) return null
  const { sessionId, state } = view
  const activity = state && shownModelActivity(state)
  return (
    <ReadingAnchorBoundary namespace={sessionId} scroll={scroll}>
      {state?.items.length ? (
        <p role="status" className="vrd-history-status">
          {loading ? '正在加载更早记录…' : !view.hasMoreHistory && '已显示全部记录'}
        </p>
      ) : (
        <p className="vrd-conversation-hint">描述希望在当前项目完成的任务。</p>
      )}
      {state && (
        <SessionTurns
          key={sessionId}
          page={page}
          scroll={scroll}
          view={view}
          state={state}
          sessionId={sessionId}
          archived={archived}
          drawsAll={drawsAll}
        />
      )}
      {activity && <ModelActivityLine activity={activity} />}
      <PendingSteerList messages={view.pendingSteers} />
      <PendingApprovals page={page} sessionId={sessionId} approvals={state?.approvals ?? []} />
      <ConversationNotices workbench={workbench} />
    </ReadingAnchorBoundary>
  )
}
