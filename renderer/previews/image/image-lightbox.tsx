/*
 * Shows one picture of a conversation in a modal dialog, titled with its name and version. React
 * events from the dialog bubble through the component tree, so a wrapper around it stops clicks
 * and pointer events and turns Escape into a close. The picture inside has its own state for a
 * failed load, and its context menu reports failures below it.
 */
import { type KeyboardEvent, type SyntheticEvent, useState } from 'react'
import { CloseButton, Dialog, DialogContent } from '../../ui/index.ts'
import { ImageFailure, useImageMenu } from './image-menu.tsx'
import { imageVersionFileName, imageVersionLabel } from './image-version.ts'
import './image-lightbox.css'

export interface LightboxImage {
  name: string
  dataURL: string
  imageVersion?: number
}

const stop = (event: SyntheticEvent) => event.stopPropagation()

// The dialog is drawn into the body, but React hands its events up to the view that opened it.
const pointerBarrier = {
  onClick: stop,
  onDoubleClick: stop,
  onContextMenu: stop,
  onPointerDown: stop,
  onPointerUp: stop,
}

export function ImageLightbox({ image, onClose }: { image: LightboxImage; onClose: () => void }) {
  const label = imageVersionLabel(image)

  // Other keys travel on to the opener; Escape is stopped, so a React handler further up doesn't
  // act on the same press.
  function closeOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    onClose()
  }

  // `hidden` doesn't hide the dialog, which is drawn outside this element.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Nobody sees it; it only hears what comes from the dialog.
    <div hidden {...pointerBarrier} onKeyDown={closeOnEscape}>
      <Dialog open onOpenChange={onClose}>
        <DialogContent className="vrd-history-image-dialog" aria-label={label} showCloseButton={false}>
          <header className="vrd-history-image-header">
            <b title={label}>{label}</b>
            <CloseButton
              className="vrd-history-image-close"
              label="关闭图像预览"
              title="关闭"
              autoFocus
              onClick={onClose}
            />
          </header>
          <Picture key={image.dataURL} image={image} />
        </DialogContent>
      </Dialog>
    </div>
  )
}

function Picture({ image }: { image: LightboxImage }) {
  // The caller keys this component by `dataURL`, so another picture starts unbroken without a
  // reset here.
  const [isBroken, setBroken] = useState(false)
  const { failure, openMenu } = useImageMenu()
  // Replaces the image altogether, and with it the menu for copying and saving.
  if (isBroken) return <ImageFailure message="这份历史图片不可用或已损坏。" />
  return (
    <>
      <img
        src={image.dataURL}
        alt={image.name}
        onError={() => setBroken(true)}
        onContextMenu={event => openMenu(event, imageVersionFileName(image), image.dataURL)}
      />
      <ImageFailure message={failure} />
    </>
  )
}
