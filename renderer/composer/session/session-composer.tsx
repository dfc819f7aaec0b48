/*
 * Builds the message box of a session from the queue tray, the text field, the attachments and the
 * footer, or shows a disabled field for an archived one. At each render the view and the text
 * become facts that these parts share. What the user does goes up as operations or callbacks and
 * returns through the props; only the image preview and the note of the last removal are held on
 * this side.
 */
import { useEffect, useRef, useState } from 'react'
import type { StagedAttachment } from '../../../common/files/index.ts'
import { ImageLightbox } from '../../previews/index.ts'
import { Button } from '../../ui/index.ts'
import { AttachmentStrip } from '../input/attachment-strip.tsx'
import { ComposerInput } from '../input/composer-input.tsx'
import { PendingQueueTray } from '../queue/pending-queue-tray.tsx'
import { ComposerFooter, type ComposerFooterProps } from './composer-footer.tsx'
import { readComposer } from './composer-rules.ts'
import { useFileDrop } from './use-file-drop.ts'
import { useRemovalUndo } from './use-removal-undo.ts'

interface SessionComposerProps extends Omit<ComposerFooterProps, 'facts'> {
  archived: boolean
  text: string
  onText: (text: string) => void
  onRemove: (attachmentId: string) => void
  /** Enter, while nothing can be sent. */
  onEarlySend: () => void
}

/** The foot of an open local session: its queue, and the box for the next message. It keeps nothing of either. */
export function SessionComposer(props: SessionComposerProps) {
  // The two are separate components because their hooks differ. Going from one to the other mounts
  // anew, which drops an open preview and the removal note.
  return props.archived ? <ClosedComposer /> : <OpenComposer {...props} />
}

function ClosedComposer() {
  const ignore = () => {}
  const handlers = { onText: ignore, onSend: ignore, onFiles: ignore }
  return (
    <ComposerInput input={useRef(null)} text="" placeholder="当前在回收站，无法输入内容。" disabled {...handlers} />
  )
}

function OpenComposer(props: SessionComposerProps) {
  const { view, text, busy, onText, onAction, onFollow } = props
  const { sessionId, composer: queue, draft } = view
  // An upload locks the box as a running operation does, so a message can't leave before its files
  // are in.
  const facts = readComposer(view, text, busy || props.uploading)
  const input = useRef<HTMLTextAreaElement>(null)
  const undo = useRemovalUndo({ view, text, locked: facts.locked, input, onUndo: () => onAction({ type: 'undo' }) })
  const onDrop = useFileDrop(props)
  const [preview, setPreview] = useState<{ sessionId: string | null; image: StagedAttachment }>()
  // Setting state during the render makes React render again before it shows anything, so an image
  // of one session doesn't appear over another.
  if (preview && preview.sessionId !== sessionId) setPreview(undefined)
  const onPreview = (image: StagedAttachment) => setPreview({ sessionId, image })

  // The id, rather than a mere true, so that going from one copy to another counts as a change and
  // focuses the field again.
  const copyId = view.forkSource && sessionId
  const wantsTyping = queue.editingId || copyId
  useEffect(() => {
    // `preventScroll` keeps the focus from moving the page.
    if (wantsTyping) input.current?.focus({ preventScroll: true })
  }, [wantsTyping])

  function send() {
    // Enter in the field doesn't pass through the disabled state of the button, so the check is
    // needed here too.
    if (!facts.canSend) return props.onEarlySend()
    onFollow()
    // While a queued message is being edited, the text goes back to that message instead of
    // joining the queue as a second one.
    onAction({ type: queue.editingId ? 'saveEdit' : 'enqueue' })
  }

  return (
    <div>
      {queue.backup && !queue.editingId && (
        <div className="vrd-composer-banner">
          之前的草稿已保留
          <Button
            variant="ghost"
            size="sm"
            disabled={busy || text !== '' || draft.attachments.length > 0}
            onClick={() => onAction({ type: 'restoreDraft' })}
          >
            恢复之前的草稿
          </Button>
        </div>
      )}
      <PendingQueueTray
        queue={facts.visibleQueue}
        handledError={facts.quotaError}
        busy={busy}
        disabled={facts.locked}
        canSend={facts.canSend}
        waitingHitl={facts.waitingHitl}
        waitingApproval={facts.waitingApproval}
        executionLabel={facts.executionLabel}
        onAction={onAction}
        onFollow={onFollow}
        onPreview={onPreview}
        onRemove={id => {
          // Notes the text as it is at the removal, because the undo holds only while the box
          // still has that text.
          undo.remember(id)
          onAction({ type: 'remove', id })
        }}
      />
      <ComposerInput
        input={input}
        text={text}
        placeholder={facts.placeholder}
        onText={typed => {
          // Comparing texts alone wouldn't do: a letter typed and deleted again leaves the same
          // text, yet the shortcut then belongs to the field.
          undo.forget()
          onText(typed)
        }}
        onSend={send}
        onFiles={props.onFiles}
        onDrop={onDrop}
        footer={<ComposerFooter {...props} facts={facts} />}
      >
        <AttachmentStrip
          attachments={draft.attachments}
          disabled={facts.locked}
          onPreview={onPreview}
          onRemove={props.onRemove}
        />
      </ComposerInput>
      {preview?.image.dataURL && (
        <ImageLightbox
          image={{ name: preview.image.name, dataURL: preview.image.dataURL }}
          onClose={() => setPreview(undefined)}
        />
      )}
    </div>
  )
}
