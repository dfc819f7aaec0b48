/*
 * Shows the attachments staged for a message in a row, files as cards and images as thumbnails,
 * and reports previews and removals by callback without changing the list itself.
 */
import type { StagedAttachment } from '../../../common/files/index.ts'
import { AttachmentCard } from '../../timeline/index.ts'
import { CloseButton } from '../../ui/index.ts'
import { ImageThumbnail } from './image-thumbnail.tsx'

interface AttachmentStripProps {
  attachments: StagedAttachment[]
  disabled: boolean
  onPreview: (image: StagedAttachment) => void
  onRemove: (attachmentId: string) => void
}

export function AttachmentStrip({ attachments, disabled, onPreview, onRemove }: AttachmentStripProps) {
  // Without attachments not even the empty container is rendered.
  if (attachments.length === 0) return null
  return (
    <div className="vrd-composer-strip">
      {attachments.map(attachment => {
        const { id, name } = attachment
        // Any kind other than `file` is treated as an image. `disabled` goes to the card and to
        // the image's remove button, but not to the thumbnail.
        return attachment.kind === 'file' ? (
          <AttachmentCard key={id} attachment={attachment} disabled={disabled} onRemove={() => onRemove(id)} />
        ) : (
          <div key={id} className="vrd-composer-image">
            <ImageThumbnail image={attachment} onPreview={onPreview} />
            <CloseButton
              variant="secondary"
              iconSize={12}
              label={`移除附件 ${name}`}
              disabled={disabled}
              onClick={() => onRemove(id)}
            />
          </div>
        )
      })}
    </div>
  )
}
