import { useCopy } from '../../base/index.ts'
import { IconButton } from '../../ui/index.ts'
import './answer-bar.css'

interface AnswerBarProps {
  /** The turn's final answers, with an empty line between them. */
  text: string
}

/** The actions under a finished turn's answer. */
export function AnswerBar({ text }: AnswerBarProps) {
  const { copied, failure, copy } = useCopy({ copiedMs: 1600 })
  return (
    <div className="vrd-answer-actions-container">
      <fieldset className="vrd-answer-actions" aria-label="回答操作">
        <IconButton
          icon={copied ? 'Check' : 'Copy'}
          label="复制回答"
          title={copied ? '已复制' : '复制'}
          onClick={() => copy(text)}
        />
      </fieldset>
      {failure && (
        <small className="vrd-answer-notice" role="status">
          {failure}
        </small>
      )}
    </div>
  )
}
