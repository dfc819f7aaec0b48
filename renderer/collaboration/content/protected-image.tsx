/*
 * Draws a picture in a slot sized from remembered dimensions and offers a menu for it.
 * `useProtectedImage` supplies the url; until there is one, the slot holds a button that shows the
 * loading text or, after a failure, retries. A loaded picture has its real dimensions remembered
 * under its path, and the slot is drawn again with them. The menu holds on to the element and url
 * of the right click, and copying works on that pair.
 */
import { type CSSProperties, type MouseEvent, useReducer, useState } from 'react'
import type { ImageGeometry } from '../../../common/collaboration/index.ts'
import { menuPointOf, type Point, PointMenu, PointMenuItem } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { imageGeometryOf, rememberImageGeometry } from '../media/window-media.ts'
import { copyImageAtCentre } from './copy-image.ts'
import { useProtectedImage } from './use-protected-image.ts'
import './content.css'

/**
 * Fits within `largest` unscaled, so a natural slot of unknown size is 360 wide and 240 high.
 */
const unknownGeometry = { width: 360, height: 240 }
const largest = { width: 360, height: 320 }
/** A strip, such as one band of a blot, must stay thick enough to be clicked. */
const thinnestPx = 24

interface ProtectedImageProps {
  previewPath: string
  createdAt?: string
  alt: string
  /** In a `grid` the cell gives the size. */
  thumbnailLayout?: 'natural' | 'grid'
  /** Leaves the right click to the message's row. */
  useMessageMenu?: boolean
  onActivate?: () => void
  onSaveToLibrary?: () => void
  onForward?: () => void
  onSelect?: () => void
  /** Takes the text of a failed copy, which otherwise stands under the picture. */
  onError?: (text: string) => void
}

/** A message's picture. Its room is kept before it arrives, so that the list doesn't shift. */
export function ProtectedImage(props: ProtectedImageProps) {
  // The key makes another path a new component, so an open menu or a copy error can't carry over
  // to the next picture.
  return <PictureSlot key={props.previewPath} {...props} />
}

function PictureSlot(props: ProtectedImageProps) {
  const { previewPath, createdAt = '', alt, thumbnailLayout = 'natural', onActivate } = props
  const { translate } = useMessages('collaboration')
  const { url, failed, fail, retry } = useProtectedImage(previewPath || 'none', createdAt)
  const [menu, setMenu] = useState<OpenMenu>()
  const [copyError, setCopyError] = useState('')
  // Sizes are remembered outside this component's state, so storing one needs this to make the
  // slot read it.
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const slot = {
    className: 'collaboration-protected-image',
    style: thumbnailLayout === 'natural' ? slotSize(imageGeometryOf(previewPath) ?? unknownGeometry) : undefined,
  }

  if (!url) {
    return (
      <button type="button" {...slot} disabled={!failed} aria-label={failed ? '重新加载图片' : alt} onClick={retry}>
        <span role="status">
          {failed ? `${translate('composer.imageLoadFailed')} · 重试` : translate('composer.imageLoading')}
        </span>
      </button>
    )
  }

  function openMenu(event: MouseEvent<HTMLButtonElement>) {
    if (props.useMessageMenu) return
    event.preventDefault()
    event.stopPropagation()
    const image = event.currentTarget.querySelector('img')
    // A picture that is still loading or broken gets no menu, though the default one is suppressed
    // by then.
    if (image?.complete && image.naturalWidth) setMenu({ at: menuPointOf(event, image), image, source: url })
  }

  function copy({ image, source }: OpenMenu) {
    // Cleared first, so that a second try that succeeds leaves no old message behind.
    setCopyError('')
    copyImageAtCentre(image, source).catch(() => (props.onError ?? setCopyError)(translate('composer.imageCopyFailed')))
  }

  // An entry appears only if its callback was passed; copying is offered regardless.
  const extras = [
    [translate('direct.saveToLibrary'), props.onSaveToLibrary],
    ['转发', props.onForward],
    ['多选', props.onSelect],
  ] as const
  return (
    <>
      <button type="button" {...slot} disabled={!onActivate} onClick={() => onActivate?.()} onContextMenu={openMenu}>
        <img
          src={url}
          alt={alt}
          draggable={false}
          onError={fail}
          onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => {
            // Must come before the redraw, which reads the size back under the same path.
            rememberImageGeometry(previewPath, { width, height })
            redraw()
          }}
        />
      </button>
      {copyError && <small role="status">{copyError}</small>}
      {menu && (
        <PointMenu
          label={translate('composer.imageActions')}
          at={menu.at}
          anchor={menu.image.parentElement}
          onClose={() => setMenu(undefined)}
        >
          <PointMenuItem onClick={() => copy(menu)}>{translate('composer.copyImage')}</PointMenuItem>
          {extras.map(
            ([label, action]) =>
              action && (
                <PointMenuItem key={label} onClick={action}>
                  {label}
                </PointMenuItem>
              ),
          )}
        </PointMenu>
      )}
    </>
  )
}

interface OpenMenu {
  at: Point
  image: HTMLImageElement
  source: string
}

/**
 * A 1600 × 800 picture has the scale min(1, 0.225, 0.4) = 0.225 and gets 360 × 180. The 1 keeps
 * small pictures from being enlarged.
 */
function slotSize({ width, height }: ImageGeometry): CSSProperties {
  const scale = Math.min(1, largest.width / width, largest.height / height)
  // A 3600 × 60 strip scales to 360 × 6, and its height is then raised to 24. The slot no longer
  // has the picture's proportions in that case.
  const across = Math.max(thinnestPx, width * scale)
  const down = Math.max(thinnestPx, height * scale)
  return { width: across, aspectRatio: `${across} / ${down}` }
}
