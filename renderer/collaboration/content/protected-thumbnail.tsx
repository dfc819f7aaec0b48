/*
 * Shows a message's picture from its preview path, or from its content path if it has no preview.
 * Until there is a url, or after a failure, a status stands in its place.
 */
import type { CollaborationMessage } from '../../../common/collaboration/index.ts'
import { Icon } from '../../ui/index.ts'
import { useProtectedImage } from './use-protected-image.ts'
import './content.css'

interface ProtectedThumbnailProps {
  message: Pick<CollaborationMessage, 'preview_path' | 'content_path' | 'file_name'>
  createdAt?: string
  /** A small square, as in a quote. */
  compact?: boolean
}

export function ProtectedThumbnail({ message, createdAt, compact }: ProtectedThumbnailProps) {
  const { url, failed, fail } = useProtectedImage(message.preview_path || message.content_path || '', createdAt)
  const picture = url && <img src={url} alt={message.file_name || '图片'} draggable={false} onError={fail} />
  const status = failed ? '图片暂不可用' : '图片加载中'
  // The full form spells the status out; the compact one shows an icon and keeps the words for its
  // `aria-label`.
  if (!compact) return picture || <span>{status}</span>
  return (
    <span className="collaboration-quote-thumbnail" data-quote-thumbnail>
      {picture || (
        <span role="img" aria-label={status}>
          <Icon name="FileImage" />
        </span>
      )}
    </span>
  )
}
