/*
 * Draws one timeline item of a session by choosing the component that fits its type, delivery or
 * contents. The special kinds are tested first and everything else becomes a `StableTimelineItem`.
 * Answers, questions and expansion are read from the stores of `page`, and what the user does goes
 * back through `page` or its workbench. Messages and answered questions also get an invisible
 * anchor by which a jump can find them.
 */
import type { DisplayItem } from '../../../common/conversation/index.ts'
import { useStore } from '../../base/index.ts'
import { HitlAnswerForm } from '../../composer/index.ts'
import { findPlanProposal, type PlanProposal, PlanProposalCard } from '../../plans/index.ts'
import {
  AsyncQuestions,
  CompactionRow,
  StableTimelineItem,
  type TimelineItemProps,
  type TimelineScroll,
} from '../../timeline/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'

interface OfSession {
  page: WorkspaceStore
  sessionId: string
  archived: boolean
}

type InTimeline = OfSession & { scroll: TimelineScroll }

/**
 * The order of the tests matters: a `hitl` item is drawn as a blocking question even if its
 * delivery is `async`, and an `async` item isn't searched for a plan.
 */
export function SessionItem({ page, scroll, sessionId, archived, ...shown }: InTimeline & TimelineItemProps) {
  const { item } = shown
  const { id: itemId, type } = item
  if (type === 'contextCompaction') return <CompactionRow running={shown.streaming} />
  if (type === 'hitl') return <BlockingQuestion page={page} sessionId={sessionId} archived={archived} item={item} />
  if (item.delivery === 'async')
    return <AskedInPassing page={page} sessionId={sessionId} archived={archived} item={item} />
  const proposal = findPlanProposal(item)
  if (proposal)
    return <ProposedPlan page={page} scroll={scroll} sessionId={sessionId} itemId={itemId} proposal={proposal} />
  return (
    <>
      {type === 'userMessage' && <RailAnchor id={itemId} />}
      <StableTimelineItem
        {...shown}
        onFile={path => page.openMessageFile(path)}
        onWebLink={(url, external) => page.openMessageLink(url, external)}
        onAttachment={attachmentId => page.openAttachment({ sessionId, itemId, attachmentId })}
        onInspectImage={() => page.inspectImage(sessionId, itemId)}
      />
    </>
  )
}

function BlockingQuestion({ page: { workbench }, sessionId, archived, item }: OfSession & { item: DisplayItem }) {
  return (
    <HitlAnswerForm
      record={useStore(workbench, ({ view }) => view?.state?.interactions?.hitl?.[item.id])}
      sessionId={sessionId}
      disabled={archived}
      onAction={request => workbench.sessionAction(request)}
    />
  )
}

function AskedInPassing({ page: { workbench }, sessionId, archived, item }: OfSession & { item: DisplayItem }) {
  // The anchor appears once the answer has arrived. Its id has the `hitl:` prefix that
  // `jumpToLoadedMessage` uses for a message that only carried an answer.
  const answer = useStore(workbench, ({ view }) => view?.state?.interactions?.answers[item.id])
  return (
    <>
      {answer?.status === 'answered' && <RailAnchor id={`hitl:${item.id}`} />}
      <AsyncQuestions
        item={item}
        answer={answer}
        sessionId={sessionId}
        disabled={archived}
        onAction={request => workbench.sessionAction(request)}
      />
    </>
  )
}

function ProposedPlan(props: Omit<InTimeline, 'archived'> & { itemId: string; proposal: PlanProposal }) {
  const { page, scroll, sessionId, itemId, proposal } = props
  // Names the plan's expansion in both the stored draft and the view's flags, so it must be the
  // same in both. A new proposal in the same item has a different key and doesn't inherit the
  // state.
  const key = `plan:${itemId}:${proposal.proposalId}`
  const stored = useStore(page.workbench, ({ view }) => view?.draft.expanded?.[key])
  // What the user did in this view goes before what is stored. As `??` passes over only null and
  // undefined, a plan closed here stays closed though `stored` is true.
  const edited = useStore(page.viewState, ({ flags }) => flags[sessionId]?.[key])
  return (
    <PlanProposalCard
      identity={`${sessionId}:${key}`}
      proposal={proposal}
      revision={page.accountRevision}
      expanded={edited ?? stored}
      onExpanded={open => page.viewState.update(sessionId, { [key]: open })}
      reading={scroll}
    />
  )
}

function RailAnchor({ id }: { id: string }) {
  // Holds no text and is hidden from screen readers; the id in its data attribute is what matters.
  return <span className="vrd-user-message-anchor" aria-hidden="true" data-user-message-id={id} />
}
