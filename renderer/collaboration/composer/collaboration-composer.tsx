/*
 * Draws the message input and ties its store to React. `Composer` owns one `ComposerStore`,
 * redraws from its state and hands the user's actions back as calls on it, while the text itself
 * goes through the editor. The parent gets the same store through `ref`. The store lives longer
 * than one render, so it reads the properties through a function and not from a copy.
 */
import { EditorContent } from '@tiptap/react'
import { Smile } from 'lucide-react'
import { useEffect, useImperativeHandle, useLayoutEffect, useRef } from 'react'
import { useFileDrag, useOwnedStore, useStore } from '../../base/index.ts'
import { AddFilesButton } from '../../composer/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { CloseButton, IconButton } from '../../ui/index.ts'
import { QuoteLine } from '../content/quote-line.tsx'
import { ExpressionPicker } from '../stickers/picker/expression-picker.tsx'
import type { CollaborationComposerProps } from './composer-contract.ts'
import { acceptsNewWork, ComposerStore } from './composer-store.ts'
import { UnrestorableDraftBar } from './drafts/unrestorable-draft-bar.tsx'
import { useComposerEditor } from './editor/use-composer-editor.ts'
import { useMentionPicker } from './mentions/use-mention-picker.tsx'
import { BatchBar } from './sending/batch-bar.tsx'
import './composer.css'

/** The message input of a direct or a group conversation. */
export function CollaborationComposer(props: CollaborationComposerProps) {
  // The store takes its draft keys once, in its constructor. Another conversation therefore needs
  // a new component, which React builds when this key changes.
  return <Composer key={`${props.draftKey} ${props.mentionGroupId}`} {...props} />
}

function Composer(props: CollaborationComposerProps) {
  const { ref, disabled, placeholder, mentionGroupId, onError } = props
  const store = useComposerStore(props)
  const state = useStore(store)
  const { phase, revision, preparing, pickerOpen, reply, batch } = state
  // Two degrees of readiness: while files are prepared or a batch is held, the user can go on
  // typing but can't send or add files.
  const isIdle = !disabled && acceptsNewWork(state)
  const editable = !disabled && phase === 'ready'
  // `mentions` is declared one line below. That works because the callback reads it only when a
  // key is pressed, after both hooks have run; a call during this render would throw.
  const editor = useComposerEditor(store, { editable, placeholder, onKeyDown: event => mentions.keyDown(event) })
  const mentions = useMentionPicker(editor, mentionGroupId)
  const onFiles = (files: File[]) => void store.addFiles(files)
  const drag = useFileDrag({
    accepts: isIdle,
    onFiles,
    onFolder: () => onError('暂不支持拖入文件夹，请选择文件。'),
  })
  useImperativeHandle(ref, () => store, [store])
  const isReplyRecalled = reply !== null && props.wasRecalled?.(reply.messageId) === true
  // Depends on the flag and not on the quote, so replacing the quote by its withdrawn form doesn't
  // start the effect again while the flag stays true.
  useEffect(() => {
    if (isReplyRecalled) store.withdrawReply()
  }, [store, isReplyRecalled])

  function closePicker(): void {
    store.showPicker(false)
    // At once, so that a press elsewhere still takes the focus there afterwards.
    editor?.view.focus()
  }

  // A write that fails is shown already.
  const discardDraft = () => void store.discardDraft().catch(() => {})

  return (
    <div className="collaboration-composer" data-drag-over={drag.isOver ? '' : undefined} {...drag.handlers}>
      {phase === 'unrestorable' && (
        <UnrestorableDraftBar onRetry={() => void store.restore()} onDiscard={discardDraft} />
      )}
      {batch && (
        <BatchBar batch={batch} onRetry={() => store.batches.retry()} onDiscard={() => store.batches.discard()} />
      )}
      <div className="vrd-agent-composer">
        {mentions.picker}
        {reply && (
          <fieldset className="collaboration-composer-reply" aria-label="正在回复">
            <QuoteLine
              variant="composer"
              author={`回复 ${reply.author || '成员'}`}
              summary={reply.summary}
              images={reply.images}
              createdAt={reply.createdAt}
            />
            <CloseButton label="取消引用" iconSize={14} onClick={() => store.setReply()} />
          </fieldset>
        )}
        {pickerOpen && revision !== undefined && (
          <ExpressionPicker
            revision={revision}
            busy={preparing || batch !== null}
            onEmoji={emoji => store.insertEmoji(emoji)}
            onSticker={id => store.sendSticker(id)}
            onClose={closePicker}
          />
        )}
        <EditorContent className="collaboration-editor" editor={editor} />
        <ToolRow store={store} isIdle={isIdle} onFiles={onFiles} />
      </div>
    </div>
  )
}

function ToolRow({
  store,
  isIdle,
  onFiles,
}: {
  store: ComposerStore
  isIdle: boolean
  onFiles: (files: File[]) => void
}) {
  const { translate } = useMessages('collaboration')
  const { phase, preparing, hasContent, pickerOpen } = useStore(store)
  // Both icon buttons cancel the default of the mouse press, which would move the focus out of the
  // editor.
  return (
    <footer>
      <IconButton
        icon={Smile}
        label="表情"
        data-expression-toggle=""
        aria-expanded={pickerOpen}
        disabled={!isIdle}
        onMouseDown={event => event.preventDefault()}
        onClick={() => store.showPicker(!pickerOpen)}
      />
      <AddFilesButton
        label={translate('composer.chooseFiles')}
        title={translate('composer.chooseFiles')}
        disabled={!isIdle}
        onFiles={onFiles}
      />
      <small aria-live="polite">
        {phase === 'restoring' && '正在恢复草稿…'}
        {preparing && '正在准备附件…'}
      </small>
      <span className="vrd-spacer" />
      <IconButton
        variant="primary"
        icon="ArrowUp"
        label={translate('direct.send')}
        disabled={!isIdle || !hasContent}
        onMouseDown={event => event.preventDefault()}
        onClick={() => store.send()}
      />
    </footer>
  )
}

function useComposerStore(props: CollaborationComposerProps): ComposerStore {
  const { translate } = useMessages('collaboration')
  const host = useRef({ ...props, translate })
  // Has no dependency list, so it follows each render, before the browser paints. The store then
  // calls the newest callbacks even in work that began several renders ago.
  useLayoutEffect(() => {
    host.current = { ...props, translate }
  })
  // The constructor calls the function at once, during the first render and before any effect,
  // which is why the ref starts with the properties already in it.
  return useOwnedStore(() => new ComposerStore(() => host.current))
}
