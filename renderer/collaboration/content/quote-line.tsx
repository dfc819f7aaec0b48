/*
 * Draws a quoted message as one line with its author, a summary and at most one thumbnail.
 * `QuotePreview` puts that line into a button above a reply. For a quote that isn't available the
 * button is disabled, and its text tells one still pending from one that is gone.
 */
import type { ReplyPreview } from '../../../common/collaboration/index.ts'
import type { ImageSummary } from '../history/file-entries.ts'
import { resolveReplyImage, stripStickerMarkers } from '../history/quotes.ts'
import { ProtectedThumbnail } from './protected-thumbnail.tsx'
import './content.css'

interface QuoteLineProps {
  author: string
  summary: string | undefined
  images?: ImageSummary[]
  createdAt?: string
  variant?: 'message' | 'composer'
}

export function QuoteLine({ author, summary, images = [], createdAt, variant = 'message' }: QuoteLineProps) {
  // Only the first picture is drawn. Of three, the other two show only in the count, 3 张, and in
  // the label.
  const [image] = images
  // A summary that is missing or empty once its markers are stripped still gets a placeholder,
  // chosen by whether there is a picture.
  const text = stripStickerMarkers(summary) || (image ? '[图片]' : '[消息]')
  return (
    <span className="collaboration-quote-line" data-variant={variant}>
      <span className="collaboration-quote-text">
        <b title={author}>{variant === 'message' ? `${author}：` : author}</b>
        <span title={text}>{text}</span>
      </span>
      {image && (
        <span role="img" className="collaboration-quote-images" aria-label={`引用的 ${images.length} 张图片`}>
          <ProtectedThumbnail compact message={image} createdAt={createdAt} />
          {images.length > 1 && <small>{images.length} 张</small>}
        </span>
      )}
    </span>
  )
}

interface QuotePreviewProps {
  reply: ReplyPreview | null | undefined
  onLocate: (messageId: string) => void
}

/** The quoted message above a reply. A click goes to it. */
export function QuotePreview({ reply, onLocate }: QuotePreviewProps) {
  if (!reply) return null
  if (!reply.available) {
    const summary = reply.pending ? '引用内容暂未加载' : '原消息已不可用'
    return (
      <button type="button" className="collaboration-quote" disabled aria-label={summary}>
        <QuoteLine author="引用消息" summary={summary} />
      </button>
    )
  }
  const author = reply.author || '成员'
  // `resolveReplyImage` is asked only if the reply brings no picture itself. A picture from either
  // replaces the summary text with [图片].
  const image = reply.image ?? resolveReplyImage(reply).image
  const summary = image ? '[图片]' : reply.summary
  return (
    <button
      type="button"
      className="collaboration-quote"
      title="点击定位原消息"
      aria-label={`查看 ${author} 的原消息：${stripStickerMarkers(summary)}`}
      onClick={() => onLocate(reply.message_id)}
    >
      <QuoteLine author={author} summary={summary} images={image && [image]} />
    </button>
  )
}
