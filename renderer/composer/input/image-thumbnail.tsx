/*
 * Draws a staged image as a button that asks for its preview. Without a `dataURL` it is disabled
 * and empty.
 */
import type { StagedAttachment } from '../../../common/files/index.ts'
import './composer.css'

interface ImageThumbnailProps {
  image: StagedAttachment
  onPreview?: (image: StagedAttachment) => void
}

export function ImageThumbnail({ image, onPreview }: ImageThumbnailProps) {
  const label = `预览图片 ${image.name}`
  return (
    <button
      type="button"
      className="vrd-composer-thumbnail"
      aria-label={label}
      title={label}
      disabled={!image.dataURL}
      onClick={event => {
        // A click here must not also count as a click on whatever surrounds the thumbnail.
        event.stopPropagation()
        // The preview gives the focus back to whatever had it.
        event.currentTarget.focus({ preventScroll: true })
        onPreview?.(image)
      }}
    >
      {image.dataURL && <img src={image.dataURL} alt="" draggable={false} />}
    </button>
  )
}
