/*
 * Shows a plan that the agent proposed in the conversation and lets the user confirm or cancel it.
 * Each card owns a ProposalStore, whose phase decides what is drawn: a line while checking, an
 * open card with buttons, or a settled head that folds. Clicks go to the store. Its changes come
 * back by two ways: useStore draws them, while useKeptPlace notes scroll position and focus before
 * the drawing and restores them after it.
 */
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { isCloudPlanId } from '../../../common/plans/index.ts'
import { useOwnedStore, useStableCallback, useStore } from '../../base/index.ts'
import type { TimelineScroll } from '../../timeline/index.ts'
import { Button, classNames, Icon, type IconName, InlineError, type Tone } from '../../ui/index.ts'
import { type PlanProposal, planScheduleText } from './plan-proposal.ts'
import { isDeciding, ProposalStore } from './proposal-store.ts'
import './proposal.css'

type Reading = Pick<TimelineScroll, 'capture' | 'restore'>

interface PlanProposalCardProps {
  /** Tells this card from those of all other items and sessions. */
  identity: string
  proposal: PlanProposal
  revision: number
  /**
   * Read where the store is made. What is drawn afterwards is the store's own value.
   */
  expanded: boolean | undefined
  onExpanded: (expanded: boolean) => void
  reading: Reading
}

/**
 * A phase with an entry here is settled: the card loses its decision buttons and can be folded.
 */
const endings = new Map<string, { text: string; icon: IconName; tone: Tone }>([
  ['confirmed', { text: '已创建', icon: 'CircleCheck', tone: 'success' }],
  ['cancelled', { text: '已取消', icon: 'Ban', tone: 'muted' }],
  ['expired', { text: '已过期', icon: 'Clock', tone: 'muted' }],
])

/** A card starts folded in each life of the window. From then on it is as the user left it. */
const seenProposalCards = new Set<string>()

export function PlanProposalCard(props: PlanProposalCardProps) {
  // Another revision or item gets a new card and store instead of inheriting the phase of the last
  // one. Revision 3 and identity a give 3:a. It is also passed as a prop because React does not
  // let a component read its key.
  const resetKey = `${props.revision}:${props.identity}`
  return <Card key={resetKey} resetKey={resetKey} {...props} />
}

function Card({ resetKey, proposal, revision, reading, ...props }: PlanProposalCardProps & { resetKey: string }) {
  // The store lives longer than one render, so it is given a callback that stays the same.
  const onExpanded = useStableCallback(props.onExpanded)
  const store = useOwnedStore(() => {
    // A remembered true counts only for a card already seen in this window: with a key that is not
    // in the set, the result is false.
    const expanded = seenProposalCards.has(resetKey) && props.expanded === true
    return new ProposalStore({ desktop: window.desktop, proposal, revision, expanded, onExpanded })
  })
  // Added after the first render, so that the store above is made while the key is still missing.
  // Without void, the Set that add returns would be taken for a cleanup.
  useEffect(() => void seenProposalCards.add(resetKey), [resetKey])
  const { phase, deleted, expanded, message } = useStore(store)
  const card = useKeptPlace(store, reading)
  const ending = endings.get(phase)
  // This includes error, confirming and cancelling, so the plan stays in view until the decision
  // is settled.
  const isOpen = !ending && phase !== 'checking'

  return (
    <section
      ref={card}
      className={classNames('vrd-plan-proposal', isOpen && 'vrd-approval-card')}
      aria-label="智能体计划提案"
      data-local-plan-proposal={proposal.proposalId}
    >
      {phase === 'checking' && (
        <div className="vrd-box-head" role="status">
          <small>正在核对计划状态…</small>
        </div>
      )}
      {ending && (
        <button
          type="button"
          className="vrd-box-head"
          aria-expanded={expanded}
          onClick={() => store.setExpanded(!expanded)}
        >
          <Icon name={ending.icon} tone={ending.tone} />
          <span>{phase === 'confirmed' && deleted ? '已创建 · 计划已删除' : ending.text}</span>
          <b>{proposal.plan.title}</b>
          <small>{planScheduleText(proposal)}</small>
          <span className="vrd-plan-proposal-fold">{expanded ? '收起 ▴' : '展开 ▾'}</span>
        </button>
      )}
      {isOpen && (
        <div className="vrd-box-head">
          <span className="vrd-plan-proposal-sign" aria-hidden="true">
            ◇
          </span>
          <b>智能体提议创建计划</b>
          {isCloudPlanId(proposal.proposalId) && <small>确认后保存到云端，所有设备同步</small>}
        </div>
      )}
      {(isOpen || expanded) && (
        <div className="vrd-approval-body">
          <ProposedPlan proposal={proposal} />
          {message && <InlineError>{message}</InlineError>}
          {isOpen && <Decision store={store} phase={phase} />}
        </div>
      )}
    </section>
  )
}

function ProposedPlan({ proposal }: { proposal: PlanProposal }) {
  // The label is used only together with a target. Without one, the kind desktop and the id pc-1
  // read 本地 · pc-1, and any other kind reads 云端.
  const { title, note, executionTarget: target, executionLabel, sessionTarget, projectId } = proposal.plan
  return (
    <>
      <h3>{title}</h3>
      <p>{note}</p>
      <dl className="vrd-facts">
        <dt>执行安排</dt>
        <dd>{planScheduleText(proposal)}</dd>
        <dt>运行目标</dt>
        <dd>
          {target && (
            <div>{executionLabel || `${target.kind === 'desktop' ? '本地' : '云端'} · ${target.target_id}`}</div>
          )}
          {sessionTarget === 'existing' ? '继续现有会话' : '新建会话'}
          {projectId && ` · 项目 ${projectId}`}
        </dd>
        <dt>结果回填</dt>
        <dd>{proposal.plan.resultRequired ? '需要最终结果摘要' : '不要求结果摘要'}</dd>
      </dl>
    </>
  )
}

function Decision({ store, phase }: { store: ProposalStore; phase: string }) {
  // A recheck takes the place of both decisions, so the user cannot decide again before the store
  // has left this phase.
  if (phase === 'error') {
    return (
      <footer>
        <Button onClick={() => store.recheck()}>重新核对状态</Button>
      </footer>
    )
  }
  // Only a pending proposal can be decided. The buttons stay where they are while saving, but take
  // no second click.
  const disabled = phase !== 'pending'
  return (
    <footer>
      <Button disabled={disabled} onClick={() => store.decide('cancel-proposal')}>
        {phase === 'cancelling' ? '正在取消…' : '取消'}
      </Button>
      <Button variant="primary" disabled={disabled} onClick={() => store.decide('confirm-proposal')}>
        {phase === 'confirming' ? '正在保存…' : '确认创建'}
      </Button>
    </footer>
  )
}

/** Keeps the reader's place while the card changes its size, and the focus when a decision takes its buttons away. */
function useKeptPlace(store: ProposalStore, reading: Reading): RefObject<HTMLElement | null> {
  const card = useRef<HTMLElement>(null)
  // Filled before a change is drawn and emptied by the layout effect afterwards.
  const before = useRef<{ anchor: ReturnType<Reading['capture']>; hadFocus: boolean }>(undefined)
  const decidedWithFocus = useRef(false)

  // The store tells of a change before it is drawn.
  const noteBeforeChange = useEffectEvent(() => {
    const focused = document.activeElement
    // A button that is disabled while it has the focus drops it to the body.
    const hadFocus = card.current?.contains(focused) || (decidedWithFocus.current && focused === document.body)
    // Several changes may come before one drawing. The first measurement is kept, as it is the one
    // that matches the screen.
    before.current ??= { anchor: reading.capture(), hadFocus }
    // Carries the focus over the disabled phase. A click on confirm notes the focus inside the
    // card; the disabled button then drops it to the body, and the next change still counts as
    // focused.
    decidedWithFocus.current = hadFocus && isDeciding(store.state.phase)
  })
  useEffect(() => store.subscribe(() => noteBeforeChange()), [store])

  // Without a dependency list this runs after each render of the card, and returns at once if no
  // change was noted. A layout effect restores the place before the browser paints, so the
  // timeline does not jump.
  useLayoutEffect(() => {
    if (!before.current) return
    const { anchor, hadFocus } = before.current
    before.current = undefined
    reading.restore(anchor)
    if (!hadFocus || !['confirmed', 'cancelled'].includes(store.state.phase)) return
    // In these phases the first button is the head that folds the card. A focus that scrolled
    // would undo the place just restored.
    card.current?.querySelector('button')?.focus({ preventScroll: true })
  })
  return card
}
