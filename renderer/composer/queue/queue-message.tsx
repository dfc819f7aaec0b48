/*
 * Shows a queued message in brief: its images, text, file names, error and progress. It holds no
 * state; text and attachments are derived from the item's document on each render.
 */
import { Fragment, type ReactNode } from 'react'
import type { StagedAttachment } from '../../../common/files/index.ts'
import { documentToDraft, type QueueItem } from '../../../common/workbench/index.ts'
import { ImageThumbnail } from '../input/image-thumbnail.tsx'

export interface QueueMessageProps {
  item: QueueItem
  /** An error that the page shows already. */
  handledError?: string
  onPreview?: (image: StagedAttachment) => void
  /** For images that this computer doesn't hold. */
  renderImage?: (image: StagedAttachment) => ReactNode
}

export function QueueMessage({ item, handledError, onPreview, renderImage }: QueueMessageProps) {
  const { text, attachments } = documentToDraft(item.document)
  const fileNames = attachments.filter(({ kind }) => kind === 'file').map(({ name }) => name)
  // `renderImage` is asked first, and a null or undefined result falls back to the thumbnail. A
  // message without text gets a fixed label, so its row isn't blank. The item's error is left out
  // when it equals `handledError`, which keeps the same words from appearing twice.
  return (
    <>
      {attachments
        .filter(({ kind }) => kind === 'image')
        .map(image => (
          <Fragment key={image.id}>
            {renderImage?.(image) ?? <ImageThumbnail image={image} onPreview={onPreview} />}
          </Fragment>
        ))}
      <div className="vrd-queue-text">
        <span title={text}>{text || '附件消息'}</span>
        {fileNames.length > 0 && <small>{fileNames.join('、')}</small>}
        {item.error && item.error !== handledError && <small className="vrd-queue-error">{item.error}</small>}
        {item.status === 'editing' && <small>正在输入框编辑</small>}
        {item.status === 'sending' && <small>正在提交…</small>}
      </div>
    </>
  )
}
