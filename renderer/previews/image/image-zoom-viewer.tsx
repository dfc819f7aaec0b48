/*
 * Shows an image fitted to its viewport and lets the user zoom by buttons, shortcuts or the wheel
 * with Ctrl or Meta. The drawn scale is the product of a fit, computed from the natural and
 * viewport sizes, and the user's zoom factor. Zooming in or out goes through `resizeAround`, which
 * applies the new zoom at once and then scrolls so that one point stays still: the pointer for the
 * wheel, the middle of the view otherwise. The controls go into the host's toolbar if there is
 * one.
 */
import { type KeyboardEvent, type SyntheticEvent, useEffect, useRef, useState } from 'react'
import { createPortal, flushSync } from 'react-dom'
import type { PreviewFile } from '../../../common/files/index.ts'
import { Button, focusUnlessWriting, IconButton } from '../../ui/index.ts'
import { fitScale, type Size, viewportPadding, wheelZoomStep, zoomedBy, zoomStep } from './image-zoom.ts'
import './image-zoom-viewer.css'

interface ImageZoomViewerProps {
  file: Pick<PreviewFile, 'name' | 'dataURL'>
  /** Takes the controls in place of the viewer's own toolbar. */
  toolbarTarget?: Element | null
}

export function ImageZoomViewer({ file, toolbarTarget }: ImageZoomViewerProps) {
  const root = useRef<HTMLElement>(null)
  const [natural, setNatural] = useState<Size>()
  const [zoom, setZoom] = useState(1)
  // Holding the URL that failed, not a flag, lets a new `dataURL` be tried without a reset. A
  // missing `dataURL` equals the initial undefined, so it shows the message straight away.
  const [brokenURL, setBrokenURL] = useState<string>()
  const viewport = useViewport(setZoom)
  // `zoom` counts from the fitted size. With a fit of 0.5, zoom 2 draws the natural size and the
  // button reads 100%.
  const scale = fitScale(natural, viewport.size) * zoom

  const zoomBy = (factor: number) => resizeAround(viewport.ref.current, () => setZoom(zoom => zoomedBy(zoom, factor)))
  const zoomIn = () => zoomBy(zoomStep)
  const zoomOut = () => zoomBy(1 / zoomStep)
  const fit = () => setZoom(1)

  function onKeyDown(event: KeyboardEvent) {
    // `=` shares a key with `+` on many keyboards, so zooming in works without Shift.
    const action = { '+': zoomIn, '=': zoomIn, '-': zoomOut, '0': fit }[event.key]
    if (!action || !(event.ctrlKey || event.metaKey)) return
    // A matched shortcut is used up here, so neither the browser's default nor a React handler
    // further up acts on it too.
    event.preventDefault()
    event.stopPropagation()
    action()
  }

  function onLoad({ currentTarget: image }: SyntheticEvent<HTMLImageElement>) {
    // `natural` is unset just until the first load, so new bytes in the same viewer don't ask for
    // the focus again.
    if (!natural) focusUnlessWriting(root.current)
    setNatural({ width: image.naturalWidth, height: image.naturalHeight })
  }

  const controls = (
    <fieldset className="vrd-image-zoom-controls" aria-label="图片缩放">
      <IconButton icon="Minus" label="缩小图片" title="缩小（⌘/Ctrl + −）" onClick={zoomOut} />
      <Button variant="ghost" size="sm" className="vrd-image-zoom-percent" title="适应窗口（⌘/Ctrl + 0）" onClick={fit}>
        {Math.round(scale * 100)}%
      </Button>
      <IconButton icon="Plus" label="放大图片" title="放大（⌘/Ctrl + ＋）" onClick={zoomIn} />
      <Button variant="ghost" size="sm" className="vrd-image-zoom-fit" title="⌘/Ctrl + 0" onClick={fit}>
        适应窗口
      </Button>
    </fieldset>
  )

  return (
    <section ref={root} className="vrd-local-image" aria-label="图片预览" tabIndex={-1} onKeyDown={onKeyDown}>
      {toolbarTarget ? (
        createPortal(controls, toolbarTarget)
      ) : (
        <div className="vrd-local-image-toolbar">{controls}</div>
      )}
      <div ref={viewport.ref} className="vrd-local-image-viewport">
        <div className="vrd-local-image-stage">
          {file.dataURL === brokenURL ? (
            <p role="alert">无法显示此图片。文件可能已损坏。</p>
          ) : (
            <img
              src={file.dataURL}
              alt={file.name}
              style={natural && { width: natural.width * scale, height: natural.height * scale }}
              onLoad={onLoad}
              onError={() => setBrokenURL(file.dataURL)}
            />
          )}
        </div>
      </div>
      <small>⌘/Ctrl + ＋ / − 缩放 · ⌘/Ctrl + 0 适应窗口 · ⌘/Ctrl + 滚轮缩放</small>
    </section>
  )
}

/** Leaves what is shown at the point where it is. Without a point, that is the middle of the view. */
function resizeAround(view: HTMLElement | null, resize: () => void, point?: { x: number; y: number }): void {
  const image = view?.querySelector('img')
  // With no picture there is no point to hold, but the zoom must still change.
  if (!view || !image) {
    resize()
    return
  }
  const frame = view.getBoundingClientRect()
  // The point is in window coordinates, like the rectangles it is compared with.
  const { x, y } = point ?? { x: frame.x + frame.width / 2, y: frame.y + frame.height / 2 }
  const before = image.getBoundingClientRect()
  // Commits the new zoom to the DOM at once. Left to React's batching, the next measurement could
  // still find the old size and the scroll would be wrong.
  flushSync(resize)
  const after = image.getBoundingClientRect()
  const across = after.width / before.width
  const down = after.height / before.height
  // Take a left edge at 100, a point at 200 and a width that doubles while the edge stays. The
  // spot under the point lands at 100 + 100 * 2 = 300, so the view scrolls by 100 - 200 + 200 =
  // 100. At the ends of the scroll range the browser stops short, and the point may shift.
  view.scrollBy(after.x - x + (x - before.x) * across, after.y - y + (y - before.y) * down)
}

/**
 * Takes the setter in its updating form, so the wheel listener needs no current zoom and stays
 * attached while the zoom changes.
 */
function useViewport(setZoom: (update: (zoom: number) => number) => void) {
  const ref = useRef<HTMLDivElement>(null)
  const [size, setSize] = useState<Size>()

  useEffect(() => {
    const element = ref.current
    if (!element) return
    // Measured with its scroll bars, which come and go with the zoom. A hidden tab keeps the last size.
    const observer = new ResizeObserver(() => {
      const { offsetWidth: width, offsetHeight: height } = element
      if (width > viewportPadding && height > viewportPadding) setSize({ width, height })
    })
    const onWheel = (event: WheelEvent) => {
      // A plain wheel scrolls as usual. Chromium also reports a trackpad pinch as a wheel event
      // with `ctrlKey`, so pinching zooms.
      if (!event.ctrlKey && !event.metaKey) return
      event.preventDefault()
      // The direction alone counts: an event is one step, however large its `deltaY`.
      const factor = event.deltaY < 0 ? wheelZoomStep : 1 / wheelZoomStep
      resizeAround(element, () => setZoom(zoom => zoomedBy(zoom, factor)), { x: event.clientX, y: event.clientY })
    }
    observer.observe(element)
    // React's own wheel listener is passive and couldn't keep the viewport from scrolling.
    element.addEventListener('wheel', onWheel, { passive: false })
    return () => {
      observer.disconnect()
      element.removeEventListener('wheel', onWheel)
    }
  }, [setZoom])

  return { ref, size }
}
