/*
 * Shows the actions under one answer and binds them to a store that belongs to that answer alone.
 * Copying and forwarding are handled here, while the dislike, the feedback and the request id go
 * through the store, whose state decides what is pressed, disabled or open. Failures of copying
 * and the store's notices share one status line. A source in `reported` opens the feedback dialog,
 * and closing it goes back through the store.
 */
import { useEffect } from 'react'
import type { AnswerSelection } from '../../../common/sharing/index.ts'
import { useCopy, useFirstNear, useOwnedStore, useStore } from '../../base/index.ts'
import { FloatingMenu, Icon, IconButton } from '../../ui/index.ts'
import { type AnswerIdentity, AnswerStore } from './answer-store.ts'
import { AnswerFeedbackDialog } from './feedback/answer-feedback-dialog.tsx'
import './answer-bar.css'

/** What all answers of one session have in common. */
export interface AnswerHost extends Omit<AnswerIdentity, keyof AnswerSelection> {
  /** Absent where forwarding isn't allowed. */
  onForward?: (answer: AnswerSelection) => void
}

interface AnswerBarProps extends AnswerHost, AnswerSelection {
  /** The turn's final answers, with an empty line between them. */
  text: string
}

/** The actions under a finished turn's answer. */
export function AnswerBar(props: AnswerBarProps) {
  const { cloudComputerId, sessionId, turnId, itemIds, revision } = props
  // The store keeps the identity it was created with, so a change in any part of it has to mount a
  // new bar. The text is not in the key: a changed text leaves the store and its state alone.
  return <BarOfAnswer key={JSON.stringify([cloudComputerId, sessionId, turnId, itemIds, revision])} {...props} />
}

function BarOfAnswer({ text, onForward, ...identity }: AnswerBarProps) {
  const { turnId, itemIds, revision } = identity
  const answer = useOwnedStore(() => new AnswerStore(identity))
  const { known, reported, busy, fetchingRequestId, notice } = useStore(answer)
  const { copied, failure, copy, reset } = useCopy({ copiedMs: 1600 })
  // The two run independently of each other, and either one clears the result of the last copy.
  const isActing = busy || fetchingRequestId
  // The next action takes away what the last one said, and copying the answer is one of them.
  useEffect(() => (isActing ? reset() : undefined), [isActing, reset])
  // Fills `known`, so that an earlier dislike shows as pressed. If it fails, the bar stays as it
  // is and says nothing.
  const ref = useFirstNear<HTMLDivElement>(160, () => answer.lookUpQuietly())
  const isDisliked = known?.state === 'dislike'
  return (
    <div ref={ref} className="vrd-answer-actions-container">
      <fieldset className="vrd-answer-actions" aria-label="回答操作">
        <IconButton
          icon={copied ? 'Check' : 'Copy'}
          label="复制回答"
          title={copied ? '已复制' : '复制'}
          onClick={() => copy(text)}
        />
        {onForward && (
          <IconButton icon="Share" label="转发回答" title="转发" onClick={() => onForward({ turnId, itemIds })} />
        )}
        <IconButton
          icon="ThumbsDown"
          label="点踩回答"
          title={isDisliked ? '取消点踩' : '点踩'}
          aria-pressed={isDisliked}
          disabled={busy}
          onClick={() => answer.toggleDislike()}
        />
        <MoreMenu answer={answer} />
      </fieldset>
      {(failure || notice) && (
        <small className="vrd-answer-notice" role="status" data-keeps-turn>
          {[failure, notice].filter(Boolean).join(' ')}
        </small>
      )}
      {reported && (
        <AnswerFeedbackDialog
          source={reported}
          revision={revision}
          onClose={() => answer.closeFeedback()}
          onSubmitted={ticketNo => answer.closeFeedback(ticketNo)}
        />
      )}
    </div>
  )
}

function MoreMenu({ answer }: { answer: AnswerStore }) {
  // Reads the same store as the bar, so an action started in either place disables its button here
  // too. A running request for the id leaves the feedback usable, and the reverse.
  const { known, busy, fetchingRequestId } = useStore(answer)
  const item = { type: 'button', role: 'menuitem', className: 'vrd-menu-item' } as const
  return (
    <FloatingMenu
      label="更多回答操作"
      placement="above-start"
      triggerClass="vrd-answer-more"
      trigger={<Icon name="Ellipsis" />}
    >
      <div role="menu" aria-label="更多回答操作">
        <button {...item} disabled={busy} onClick={() => answer.openFeedback()}>
          提交反馈
        </button>
        <button
          {...item}
          title={known?.request_id || '查询并复制这条回答的请求 ID'}
          disabled={fetchingRequestId}
          onClick={() => answer.copyRequestId()}
        >
          {fetchingRequestId ? '正在获取请求 ID…' : '复制请求 ID'}
        </button>
      </div>
    </FloatingMenu>
  )
}
