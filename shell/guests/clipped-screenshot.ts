import type { Protocol } from 'devtools-protocol'
import type { OverlayOptions, Region } from 'sharp'
import type { Bounds, Size } from '../interface/geometry.ts'

/** Some pages are millions of pixels long, and the whole picture is held in memory. */
const mostScreenfuls = 100

interface Camera {
  evaluate(expression: string): Promise<unknown>
  /** A PNG of what the guest shows. */
  capture(): Promise<Uint8Array>
}

/** What the guest shows of its document, in CSS pixels and without the scroll bars. */
interface View extends Bounds {
  /** The picture's pixels for one of these. It includes the zoom. */
  devicePixelRatio: number
}

const readView =
  '({ x: scrollX, y: scrollY, width: visualViewport.width, height: visualViewport.height, devicePixelRatio })'

/**
 * Chromium can't draw a guest beyond its view: it repeats the first screenful, and misreads the clip under a zoom.
 * So the picture is put together from screenfuls. What is fixed to the view appears in each of them.
 */
export async function captureClip(
  camera: Camera,
  clip: Protocol.Page.Viewport,
  { format = 'png', quality }: Pick<Protocol.Page.CaptureScreenshotRequest, 'format' | 'quality'>,
): Promise<Protocol.Page.CaptureScreenshotResponse> {
  const { default: sharp } = await import('sharp')
  const pieces: OverlayOptions[] = []
  let factor = 1
  for await (const view of viewsOver(camera, clip)) {
    const picture = sharp(await camera.capture())
    factor = view.devicePixelRatio
    const piece = findPiece(view, clip, await picture.metadata())
    if (piece) pieces.push({ input: await picture.extract(piece.cut).toBuffer(), ...piece.at })
  }

  const sizeAt = (scale: number) => ({ width: pixels(clip.width, scale), height: pixels(clip.height, scale) })
  let whole = sharp({ create: { ...sizeAt(factor), channels: 3, background: 'white' } }).composite(pieces)
  // Within one pipeline, resizing would come before the pieces are laid.
  if (clip.scale !== 1) whole = sharp(await whole.png().toBuffer()).resize(sizeAt(factor * clip.scale))
  const encoded = await whole.toFormat(format, format === 'png' ? {} : { quality }).toBuffer()
  return { data: encoded.toString('base64') }
}

/** Scrolls over the clip, and back to where the guest was. */
async function* viewsOver({ evaluate }: Camera, clip: Bounds): AsyncGenerator<View> {
  const scrollTo = (x: number, y: number) =>
    evaluate(`scrollTo({ left: ${x}, top: ${y}, behavior: 'instant' }), ${readView}`) as Promise<View>
  const first = (await evaluate(readView)) as View
  const columns = steps(clip.x, clip.width, first.x, first.width)
  const rows = steps(clip.y, clip.height, first.y, first.height)
  if (columns.length * rows.length > mostScreenfuls) throw new Error('The clip is too large for one picture')
  try {
    for (const y of rows) {
      for (const x of columns) yield await scrollTo(x, y)
    }
  } finally {
    await scrollTo(first.x, first.y)
  }
}

/** The scroll positions along one axis. What is in view already needs no scrolling, which the user would see. */
function steps(start: number, length: number, viewStart: number, viewLength: number): number[] {
  // A clip of the whole view includes the scroll bar.
  const scrollBar = 20
  if (start >= viewStart - 1 && start + length <= viewStart + viewLength + scrollBar) return [viewStart]
  // They overlap, so that rounding leaves no seam.
  const step = Math.max(1, Math.floor(viewLength) - 2)
  const count = Math.min(Math.ceil(length / step), mostScreenfuls + 1)
  return Array.from({ length: count }, (_, index) => Math.floor(start) + index * step)
}

/** The part of a view's picture that lies in the clip, and its place there. */
function findPiece(view: View, clip: Bounds, picture: Size) {
  const factor = view.devicePixelRatio
  const along = (axis: 'x' | 'y', extent: 'width' | 'height') => {
    const offset = Math.round((view[axis] - clip[axis]) * factor)
    const viewLength = Math.min(Math.floor(view[extent] * factor), picture[extent])
    const at = Math.max(0, offset)
    return { from: at - offset, at, length: Math.min(offset + viewLength, pixels(clip[extent], factor)) - at }
  }
  const across = along('x', 'width')
  const down = along('y', 'height')
  if (across.length <= 0 || down.length <= 0) return undefined
  const cut: Region = { left: across.from, top: down.from, width: across.length, height: down.length }
  return { cut, at: { left: across.at, top: down.at } }
}

function pixels(cssPixels: number, factor: number): number {
  return Math.max(1, Math.round(cssPixels * factor))
}
