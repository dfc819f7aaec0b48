/*
 * Draws the content of a message row: a quote, if there is one, and below it the body in the form
 * that the message calls for. `MessageContent` decides on the bubble and `Body` picks one form,
 * which for files is an `Attachment` per entry. Opening a file, finding a quoted message and
 * showing errors are all handed to `host`.
 */
import { bareMediaType, isMessageImageType } from '../../../common/collaboration/index.ts'
import { ExternalFileDragSource, useShareViews, useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Icon } from '../../ui/index.ts'
import { ComposedMessageBody, composedBubbleKind } from '../content/composed-message-body.tsx'
import { FileCard, formatFileSize } from '../content/file-card.tsx'
import { ProtectedImage } from '../content/protected-image.tsx'
import { QuotePreview } from '../content/quote-line.tsx'
import { type CollaborationFileEntry, imageEntryKey, messageFileEntries } from '../history/file-entries.ts'
import type { MessageRowProps } from './message-row.tsx'

type ContentProps = Pick<MessageRowProps, 'conversation' | 'host' | 'message' | 'metadata' | 'onOpenShare'>

export function MessageContent(props: ContentProps) {
  const { host, message, metadata } = props
  const { reply_to_message_id: quotedId, composition, message_type: type } = message
  // The metadata may be absent or lack the reply. The quoted id alone then stands for it, marked
  // as not available, so that the row still shows that it answers something.
  const reply = metadata?.reply ?? (quotedId ? { message_id: quotedId, available: false } : undefined)
  // A reply puts any message in a bubble. Without one, a composition gets a bubble only if
  // `composedBubbleKind` finds no kind for it, and of the rest only plain text does, so cards and
  // pictures stand bare.
  const hasBubble = Boolean(reply) || (composition ? !composedBubbleKind(message) : type === 'text')
  return (
    <div className={hasBubble ? 'collaboration-bubble' : 'collaboration-bare'}>
      <QuotePreview reply={reply} onLocate={host.onLocate} />
      <Body {...props} />
    </div>
  )
}

function Body(props: ContentProps) {
  const { conversation, host, message } = props
  const { message_type: type } = message
  // Goes before the type, in line with `MessageContent`, which also looks at the composition
  // first.
  if (message.composition) {
    return <ComposedMessageBody message={message} onOpen={host.onOpenFile} onError={host.feedback.showError} />
  }
  if (type === 'text') return <p className="collaboration-text">{message.body}</p>
  if (type === 'share_card') return <ShareCard {...props} />
  // Text and share cards have returned by now. In a group, whatever is neither a file nor an image
  // is drawn as a result; in a direct conversation it goes on to its file entries.
  if (conversation.kind === 'group' && type !== 'file' && type !== 'image') return <ResearchResult {...props} />
  const entries = messageFileEntries(message)
  // Without this, an image message that has no entries would leave its row blank.
  if (entries.length === 0 && type === 'image') return <UnavailableImage />
  return entries.map(entry => <Attachment key={imageEntryKey(entry)} entry={entry} {...props} />)
}

function ShareCard({ message, onOpenShare }: ContentProps) {
  // The card's component comes from a hook and not from an import, so this module knows only the
  // props it passes.
  const { ReceivedShareCard } = useShareViews()
  return (
    <ReceivedShareCard
      deliveryId={message.share_delivery_id ?? ''}
      title={message.body || '分享内容'}
      onOpen={() => onOpenShare(message)}
    />
  )
}

function isInlineImage(entry: CollaborationFileEntry, isInGroup: boolean): boolean {
  // A group also shows GIFs in place. In a direct conversation, a GIF that `isMessageImageType`
  // doesn't accept becomes a file card, unless it was sent as an image message.
  return isMessageImageType(entry.media_type) || (isInGroup && bareMediaType(entry.media_type) === 'image/gif')
}

function Attachment({ conversation, host, message, entry }: ContentProps & { entry: CollaborationFileEntry }) {
  const { translate } = useMessages('collaboration')
  // While messages are being selected for forwarding, the file can't be dragged out.
  const isSelecting = useStore(host.forwarding, ({ selection }) => selection !== undefined)
  const { kind, id } = conversation
  // The index may be missing: the DOM attribute then reads 0, while the drag source gets the
  // missing value as it is.
  const { file_name, preview_path, size_bytes, gallery_ref_index: fileRefIndex } = entry
  const name = file_name ?? ''
  const isImageMessage = message.message_type === 'image'
  // An image message without a preview path has nothing to draw, while a file message in the same
  // state still gets its card. This return must stay below the hooks, which have to run on every
  // render.
  if (isImageMessage && !preview_path) return <UnavailableImage />

  const open = () => host.onOpenFile(entry)
  const messageId = message.message_id
  return (
    <div data-file-ref-index={fileRefIndex ?? 0}>
      <ExternalFileDragSource
        enabled={!isSelecting}
        source={{ kind: 'collaboration-file', conversationKind: kind, conversationId: id, messageId, fileRefIndex }}
      >
        {preview_path && (isImageMessage || isInlineImage(entry, kind === 'group')) ? (
          <ProtectedImage
            useMessageMenu
            previewPath={preview_path}
            createdAt={message.created_at}
            alt={name || translate('composer.imagePreview')}
            onActivate={open}
            onError={host.feedback.showError}
          />
        ) : (
          <FileCard
            name={name}
            label={translate(`${kind}.openFile`, { name })}
            detail={kind === 'direct' || typeof size_bytes === 'number' ? formatFileSize(size_bytes) : undefined}
            onOpen={open}
          />
        )}
      </ExternalFileDragSource>
    </div>
  )
}

function UnavailableImage() {
  const { translate } = useMessages('collaboration')
  return <small>{translate('composer.imageUnavailable')}</small>
}

/**
 * Draws a group message of some other type as a section with its title and one card for each file
 * entry. The cards are file cards even for pictures, so no preview is loaded here.
 */
function ResearchResult({ host, message }: ContentProps) {
  const { translate } = useMessages('collaboration')
  return (
    <section className="collaboration-result">
      <small>
        <Icon name="FlaskConical" size={14} />
        {translate('group.structuredCard')}
      </small>
      <b>{message.body || translate('group.researchResult')}</b>
      {messageFileEntries(message).map(entry => {
        // Files go by their `safe_title` here, not by `file_name` as in `Attachment`. An empty
        // title also gets the placeholder.
        const name = entry.object_ref?.safe_title || translate('group.unnamedFile')
        return (
          <div key={imageEntryKey(entry)} data-file-ref-index={entry.gallery_ref_index}>
            <FileCard
              name={name}
              label={translate('group.openFile', { name })}
              detail={entry.body ?? undefined}
              onOpen={() => host.onOpenFile(entry)}
            />
          </div>
        )
      })}
    </section>
  )
}
