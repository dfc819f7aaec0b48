/*
 * Shows the report dialog for one answer, where the user picks a category, writes a description,
 * adds pictures and decides whether the question and answer go along. A FeedbackStore holds the
 * draft. Each part subscribes to that store, draws from its state and hands changes back to it, so
 * the parts share no other data. Submitting and closing are requests to the store too, which
 * reports the outcome through the callbacks in the props.
 */
import { type SyntheticEvent, useEffect, useRef, useState } from 'react'
import {
  type AnswerFeedbackCategory,
  type AnswerSource,
  answerFeedbackCategories,
} from '../../../../common/sharing/index.ts'
import { useOwnedStore, useStore } from '../../../base/index.ts'
import {
  Button,
  Checkbox,
  CloseButton,
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  InlineError,
  Label,
  NativeSelect,
  Notice,
  Textarea,
} from '../../../ui/index.ts'
import {
  categoryLabels,
  cutDescription,
  emptyFeedbackDraft,
  isComplete,
  maxDescriptionLength,
} from './feedback-draft.ts'
import { AddImageButton, FeedbackImageList, FeedbackImagePreview } from './feedback-image-list.tsx'
import { type FeedbackDependencies, FeedbackStore, isLocked } from './feedback-store.ts'
import './feedback.css'

/**
 * The store's sourceKey is left out because the dialog takes it from source.key, so the draft and
 * the snapshot on show belong to the same answer.
 */
interface AnswerFeedbackDialogProps extends Omit<FeedbackDependencies, 'sourceKey'> {
  source: AnswerSource
}

/**
 * Keeps an event from the React ancestors without cancelling the browser's own action, so the
 * wheel still scrolls inside the dialog.
 */
const stop = (event: SyntheticEvent) => event.stopPropagation()

export function AnswerFeedbackDialog({ source, ...props }: AnswerFeedbackDialogProps) {
  const feedback = useOwnedStore(() => new FeedbackStore({ ...props, sourceKey: source.key }))
  const state = useStore(feedback)
  const { draft, loaded, submitting, preview, error } = state

  function takeFiles(event: SyntheticEvent, { files }: DataTransfer) {
    // React hands the event up to the conversation, which would attach the files to the next message.
    event.stopPropagation()
    // A paste of plain text carries no files. Returning before preventDefault lets the browser put
    // that text into the textarea.
    if (files.length === 0) return
    // Without this the browser would act on the files itself, for instance by opening a dropped
    // picture in place of the page.
    event.preventDefault()
    // The spread copies the FileList at once, because a DataTransfer can no longer be read after
    // its event has been handled.
    void feedback.addImages([...files])
  }

  // The dialog is open for as long as it is mounted. Closing only asks the store, which first
  // saves the draft and may stay open if that fails or a submission is running. The submit button
  // works in two cases: the draft is complete, or an earlier submission still waits for its
  // outcome. In the second case the other fields are locked and a click asks for that outcome
  // again.
  return (
    <Dialog open onOpenChange={() => feedback.requestClose()}>
      <DialogContent
        className="vrd-feedback-dialog"
        showCloseButton={false}
        onWheel={stop}
        onPaste={event => takeFiles(event, event.clipboardData)}
        onDrop={event => takeFiles(event, event.dataTransfer)}
        onDragEnter={stop}
        onDragOver={event => {
          event.stopPropagation()
          // An element accepts a drop only if its dragover is cancelled. Without this line onDrop
          // would not run.
          event.preventDefault()
        }}
      >
        <DialogHeader>
          <DialogTitle>意见反馈</DialogTitle>
        </DialogHeader>
        <CloseButton
          label="关闭反馈"
          data-slot="dialog-close"
          disabled={submitting}
          onClick={() => feedback.requestClose()}
        />
        <div className="vrd-feedback-body">
          <Report feedback={feedback} />
          <Snapshot feedback={feedback} snapshot={source.snapshot} />
          {draft.operation && <Notice icon="Clock">提交结果待确认，内容已保留。</Notice>}
          {error && <InlineError className="vrd-feedback-error">{error}</InlineError>}
        </div>
        <DialogFooter>
          <Button disabled={isLocked(state)} onClick={() => feedback.updateDraft(emptyFeedbackDraft)}>
            清空草稿
          </Button>
          <Button
            variant="primary"
            disabled={!loaded || submitting || !(draft.operation || isComplete(draft))}
            onClick={() => feedback.submit()}
          >
            {submitting ? '正在提交…' : draft.operation ? '确认提交结果' : '提交'}
          </Button>
        </DialogFooter>
        {preview && <FeedbackImagePreview file={preview} onClose={() => feedback.showImage(undefined)} />}
      </DialogContent>
    </Dialog>
  )
}

/**
 * Edits the category, description and pictures. The fields are controlled by the stored draft, so
 * a keystroke goes to updateDraft and comes back through the store's state.
 */
function Report({ feedback }: { feedback: FeedbackStore }) {
  const state = useStore(feedback)
  const { draft, loaded } = state
  const field = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    // The textarea is disabled until the draft is loaded, and a disabled field can't take the
    // focus. The effect therefore waits for loaded and runs after the render that enables the
    // field.
    if (loaded) field.current?.focus()
  }, [loaded])
  // The counter spreads the description into code points, just as cutDescription does, so an emoji
  // made of two UTF-16 units counts as one and the counter agrees with the limit.
  return (
    <>
      <NativeSelect
        aria-label="问题类型"
        value={draft.category}
        disabled={isLocked(state)}
        onChange={event => feedback.updateDraft({ category: event.target.value as AnswerFeedbackCategory })}
      >
        {answerFeedbackCategories.map(category => (
          <option key={category} value={category}>
            {categoryLabels[category]}
          </option>
        ))}
      </NativeSelect>
      <div className="vrd-feedback-input">
        <Textarea
          ref={field}
          rows={5}
          aria-label="反馈内容"
          placeholder="你可以描述遇到的问题"
          value={draft.description}
          disabled={isLocked(state)}
          onChange={event => feedback.updateDraft({ description: cutDescription(event.target.value) })}
        />
        <FeedbackImageList feedback={feedback} />
        <div className="vrd-feedback-input-footer">
          <AddImageButton feedback={feedback} />
          <small>{`${[...draft.description].length}/${maxDescriptionLength}`}</small>
        </div>
      </div>
    </>
  )
}

/** The user can read exactly what would leave the machine. */
function Snapshot({ feedback, snapshot }: { feedback: FeedbackStore; snapshot: AnswerSource['snapshot'] }) {
  const state = useStore(feedback)
  // Showing or hiding the text is a matter of this view alone. Whether it is sent depends on
  // includeSnapshot in the draft.
  const [isShown, setShown] = useState(false)
  return (
    <>
      <div className="vrd-feedback-context">
        <Label>
          <Checkbox
            checked={state.draft.includeSnapshot}
            disabled={isLocked(state)}
            onCheckedChange={includeSnapshot => feedback.updateDraft({ includeSnapshot })}
          />
          {' 附带本轮问题和回答'}
        </Label>
        <Button variant="ghost" size="sm" aria-expanded={isShown} onClick={() => setShown(!isShown)}>
          {isShown ? '收起内容' : '查看内容'}
        </Button>
      </div>
      {isShown && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
        <div className="vrd-feedback-snapshot" tabIndex={0}>
          <b>本轮问题</b>
          <pre>{snapshot.question || '无文字问题'}</pre>
          <b>当前回答</b>
          <pre>{snapshot.answer}</pre>
          {snapshot.truncated && <small>内容较长，只附带此处显示的片段。</small>}
        </div>
      )}
    </>
  )
}
