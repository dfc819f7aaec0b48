/*
 * Shows what came with a message: attachment cards, which only user messages have, and pictures,
 * which any message may have. A click on a picture opens it in the lightbox, and a right click
 * opens the image menu.
 */
import { useState } from 'react'
import type { DisplayItem } from '../../../../common/conversation/index.ts'
import type { MessageImage } from '../../../../common/files/index.ts'
import { ImageFailure, ImageLightbox, type LightboxImage, useImageMenu } from '../../../previews/index.ts'
import { AttachmentCard } from './attachment-card.tsx'

/**
 * Without `onAttachment` the cards get no `onOpen` and can't be clicked. The key on the pictures
 * ties their state to the item, so a picture enlarged in one message doesn't stay open over
 * another.
 */
export function MessageMedia({ item, onAttachment }: { item: DisplayItem; onAttachment?: (id: string) => void }) {
  const { attachments = [], images = [] } = item
  return (
    <>
      {item.type === 'userMessage' && attachments.length > 0 && (
        <div className="vrd-message-attachments">
          {attachments.map(attachment => (
            <AttachmentCard
              key={attachment.id}
              attachment={attachment}
              onOpen={onAttachment && (() => onAttachment(attachment.id))}
            />
          ))}
        </div>
      )}
      {images.length > 0 && <MessageImages key={item.id} images={images} />}
    </>
  )
}

/**
 * One lightbox and one failure message serve all pictures of the message. A picture without data
 * becomes a line of text that keeps the role and name of an image, and it offers neither lightbox
 * nor menu.
 */
function MessageImages({ images }: { images: MessageImage[] }) {
  const [enlarged, setEnlarged] = useState<LightboxImage>()
  const { failure, openMenu } = useImageMenu()
  return (
    <>
      <div className="vrd-message-images">
        {images.map(({ id, name, dataURL, imageVersion }, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: One picture may be sent twice, and the list never changes.
          <figure key={`${id ?? name}:${position}`}>
            {dataURL ? (
              <button
                type="button"
                className="vrd-user-image-preview"
                title={`查看图片：${name}`}
                aria-label={`查看图片：${name}`}
                onClick={() => setEnlarged({ name, dataURL, imageVersion })}
                onContextMenu={event => openMenu(event, name, dataURL)}
              >
                <img src={dataURL} alt={name} loading="lazy" />
              </button>
            ) : (
              <small role="img" aria-label={name}>
                图片不可用：{name}
              </small>
            )}
          </figure>
        ))}
      </div>
      {enlarged && <ImageLightbox image={enlarged} onClose={() => setEnlarged(undefined)} />}
      <ImageFailure message={failure} />
    </>
  )
}
