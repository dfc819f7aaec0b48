/*
 * Connects the timeline's scroll keeper to the page: history and layout notices let it hold the
 * reading position, and a request to focus a session leads to its open question. Jumps go to a
 * message directly if it is loaded and otherwise load the records around it first.
 */
import { useEffect, useEffectEvent } from 'react'
import type { ConversationState, DisplayItem } from '../../../common/conversation/index.ts'
import { asyncAnswerMessages, isHitlOpen } from '../../../common/questions/index.ts'
import { useStore } from '../../base/index.ts'
import { type TimelineScroll, useTimelineScroll } from '../../timeline/index.ts'
import { isConversationVisible } from '../page/workspace-layout.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { selectSessionId } from '../workbench/selectors.ts'

/** The timeline's scroll keeper, joined to what the page does with the conversation. */
export function useConversationScroll(page: WorkspaceStore): TimelineScroll {
  const visible = useStore(page, isConversationVisible)
  const scroll = useTimelineScroll(useStore(page.workbench, selectSessionId) ?? '', visible)
  // What `on` returns becomes the effect's cleanup, so the subscription ends when the page or the
  // scroll keeper changes.
  useEffect(() => page.workbench.notices.on('historyMore', scroll.preserveHistory), [page, scroll])
  useEffect(() => page.notices.on('layoutChange', scroll.preserveLayout), [page, scroll])
  useQuestionFocus(page, scroll)
  return scroll
}

export function jumpToMessage(page: WorkspaceStore, scroll: TimelineScroll, id: string): void {
  if (!jumpToLoadedMessage(page, scroll, id)) void page.history.loadAround(id, scroll.preserveHistory)
}

/** A message that only carried an answer isn't drawn: the answer stands with its question. */
export function jumpToLoadedMessage({ workbench }: WorkspaceStore, scroll: TimelineScroll, id: string): boolean {
  const { items = [], interactions } = workbench.state.view?.state ?? {}
  // If message `m1` only carried the answer to question `q1`, the jump goes to `hitl:q1`, the
  // anchor drawn with that question. Other ids are used as they are.
  const questionId = asyncAnswerMessages(items, interactions).get(id)
  return scroll.jumpToMessage(questionId === undefined ? id : `hitl:${questionId}`)
}

function useQuestionFocus(page: WorkspaceStore, scroll: TimelineScroll): void {
  const { tab, focusSessionId } = useStore(page, ({ tab, focusSessionId }) => ({ tab, focusSessionId }))
  const isLoaded = useStore(page.workbench, ({ view }) => Boolean(view?.state) && view?.sessionId === focusSessionId)

  // Reads the state at the time it is called, without making the effect below run again for each
  // new state.
  const showQuestion = useEffectEvent(() => {
    const state = page.workbench.state.view?.state
    const question = state?.items.find(item => awaitsAnswer(item, state))
    if (question) jumpToMessage(page, scroll, question.id)
    else if (state?.approvals.length) {
      // The keeper is told before the scroll, which it would otherwise not learn of from here.
      scroll.preserveHistory()
      scroll.viewport.current?.querySelector('[data-pending-approval]')?.scrollIntoView({ block: 'center' })
    }
    page.dropFocusRequest()
  })

  // The request stays pending until its session is loaded, but is dropped if another tab is open.
  // The scroll waits one frame, and a change before then cancels it.
  useEffect(() => {
    if (!focusSessionId) return
    if (tab !== 'chat') return page.dropFocusRequest()
    if (!isLoaded) return
    const frame = requestAnimationFrame(() => showQuestion())
    return () => cancelAnimationFrame(frame)
  }, [page, tab, focusSessionId, isLoaded])
}

/**
 * A blocking question needs a record that is still open. An `async` one counts as waiting even
 * without any answer record.
 */
function awaitsAnswer({ id, type, delivery }: DisplayItem, { interactions }: ConversationState): boolean {
  const record = interactions?.hitl?.[id]
  if (type === 'hitl') return record !== undefined && isHitlOpen(record)
  return delivery === 'async' && interactions?.answers[id]?.status !== 'answered'
}
