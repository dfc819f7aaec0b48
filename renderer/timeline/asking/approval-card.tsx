/*
 * Shows a request for approval and takes the user's decision. The fields of the request can each
 * be copied, and the buttons come from the decisions it offers. Copying and deciding fail
 * independently but share one error line, so each action first clears away the message of the
 * other. The outcome of a decision goes through onDecision, whose rejection supplies the text.
 */
import { useState } from 'react'
import type { ApprovalChoice, ApprovalRequest } from '../../../common/conversation/index.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { useAttempt, useCopy } from '../../base/index.ts'
import { Button, Icon, IconButton, InlineError } from '../../ui/index.ts'
import './asking.css'

interface ApprovalCardProps {
  approval: ApprovalRequest
  /** Rejects with the words to show. */
  onDecision: (decision: ApprovalChoice) => Promise<unknown>
}

/**
 * Also decides which choices get a button: one without a label here is filtered out of the footer.
 */
export const decisionLabels: Partial<Record<ApprovalChoice, string>> = {
  accept: '允许本次',
  decline: '拒绝',
  cancel: '取消',
}

/**
 * Sets the order in which the fields appear. The names are the keys of the request's content and
 * are also used as class names.
 */
const fieldLabels = [
  ['command', '命令'],
  ['cwd', '工作目录'],
  ['fileChange', '文件变更'],
] as const

export function ApprovalCard({ approval: { id, title, content, detail, decisions }, onDecision }: ApprovalCardProps) {
  const { pending, error, attempt, clearError } = useAttempt('审批提交失败，请重试。')
  const { copied, failure, copy, reset } = useCopy()
  // There is one copy state for the whole card, so this tells which field's button may show the
  // check mark.
  const [copiedField, setCopiedField] = useState('')
  // The decision's error comes first, then the reason why copying failed. A failure with empty
  // text still counts as one and gets the fixed sentence, which is why it is compared with
  // undefined.
  const errorText = failure === undefined ? error : error || failure || '复制失败。'
  // A field missing from the content, or a request without content, gives an empty value, and the
  // card draws no row for it.
  const fields = fieldLabels.map(([name, label]) => ({ name, label, value: content?.[name] ?? '' }))

  function copyField(name: string, value: string) {
    setCopiedField(name)
    // Else it would stand in the place of why the copy failed.
    clearError()
    copy(value)
  }

  function decide(decision: ApprovalChoice) {
    // Why a copy failed is no news about the decision.
    if (failure !== undefined) reset()
    void attempt(() => onDecision(decision))
  }

  // The plain detail is shown only when the request has no structured content. While a decision is
  // pending its buttons are disabled, so it can't be sent twice, but copying still works.
  return (
    <section className="vrd-approval-card" aria-label={title} aria-busy={pending} data-pending-approval={id}>
      <h2 className="vrd-box-head">
        <Icon name="Shield" tone="warning" />
        {title}
      </h2>
      <div className="vrd-approval-body">
        {content?.reason && <p>{content.reason}</p>}
        {fields.map(
          ({ name, label, value }) =>
            value && (
              <div key={name} className={`vrd-approval-field ${name}`}>
                <small>{label}</small>
                <IconButton
                  icon={copied && copiedField === name ? 'Check' : 'Copy'}
                  iconSize={14}
                  label={`复制${label}`}
                  title="复制"
                  onClick={() => copyField(name, value)}
                />
                <pre>{withoutDirectionMarks(value)}</pre>
              </div>
            ),
        )}
        {!content && detail && <pre className="vrd-approval-legacy">{withoutDirectionMarks(detail)}</pre>}
        {errorText && <InlineError className="vrd-approval-error">{errorText}</InlineError>}
        <footer>
          {decisions
            .filter(decision => decision in decisionLabels)
            .map(decision => (
              <Button
                key={decision}
                variant={decision === 'accept' ? 'primary' : 'secondary'}
                disabled={pending}
                onClick={() => decide(decision)}
              >
                {decisionLabels[decision]}
              </Button>
            ))}
          {pending && <small role="status">正在提交…</small>}
        </footer>
      </div>
    </section>
  )
}
