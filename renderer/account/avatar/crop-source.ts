/*
 * Turns a picked file into a picture that can be framed, and cuts the framed square out of it as a
 * JPEG. `loadCropImage` checks the file, redraws it as a still PNG and puts that behind an object
 * URL; the `CropSource` it returns carries the cutting and the release. Both drawings go through
 * `paint`, which replaces the browser's errors with a sentence for the user.
 */
import { KiB, MiB } from '../../../lib/pure/sizes.ts'
import { type CropState, cropGeometry, cropViewEdge, type Size } from './crop-geometry.ts'

export const acceptedPictures = 'image/png,image/jpeg,image/webp,image/gif,.png,.jpg,.jpeg,.webp,.gif'

const largestFileBytes = 20 * MiB
/**
 * Compared with width × height: 8000 × 5000 is just allowed, 8000 × 5001 is not.
 */
const mostPixels = 40_000_000
const avatarEdge = 512
const jpegQuality = 0.88
const largestAvatarBytes = 512 * KiB

/** A picture that is ready to be framed. Whoever holds it releases it. */
export interface CropSource extends Size {
  /**
   * An object URL, which no longer loads after `release`.
   */
  url: string
  /** The JPEG of what the view shows. */
  cut(crop: CropState): Promise<Blob>
  release(): void
}

/**
 * The name or the type is enough, since a file can come without a type: 'a.JPG' with an empty type
 * passes. Whether the content really is a picture shows only when it is decoded.
 */
export function pictureFileProblem({ name, type, size }: Pick<File, 'name' | 'type' | 'size'>): string | undefined {
  if (size === 0 || size > largestFileBytes) return '请选择不超过 20 MB 的图片。'
  const isPicture = /\.(png|jpe?g|webp|gif)$/i.test(name) || /^image\/(png|jpeg|webp|gif)$/.test(type)
  return isPicture ? undefined : '请选择 PNG、JPG、WebP 或 GIF 图片。'
}

export async function loadCropImage(file: File): Promise<CropSource> {
  const problem = pictureFileProblem(file)
  if (problem) throw new Error(problem)
  const url = URL.createObjectURL(await stillPicture(file))
  const release = () => URL.revokeObjectURL(url)
  const image = new Image()
  image.src = url
  // On failure nobody receives the `CropSource`, so the URL is revoked here before the error goes
  // on.
  await image.decode().catch(cause => {
    release()
    return unreadable(cause)
  })
  return { url, width: image.naturalWidth, height: image.naturalHeight, cut: crop => cutAvatar(image, crop), release }
}

/** A PNG of the first frame, upright: what is framed and what is saved are then the same pixels. */
async function stillPicture(file: File): Promise<Blob> {
  // `unreadable` returns `never`, so `bitmap` keeps its type and the code below runs only with a
  // decoded picture.
  const bitmap = await createImageBitmap(file).catch(unreadable)
  try {
    if (bitmap.width * bitmap.height > mostPixels) throw new Error('图片尺寸过大，请换一张试试。')
    return await paint(bitmap, { type: 'image/png' }, '图片暂时无法读取。', canvas => canvas.drawImage(bitmap, 0, 0))
  } finally {
    // Frees the bitmap's memory at once, also when the picture is too large or can't be painted.
    bitmap.close()
  }
}

async function cutAvatar(image: HTMLImageElement, crop: CropState): Promise<Blob> {
  const picture = { width: image.naturalWidth, height: image.naturalHeight }
  // The offsets are in view pixels, so this must use the same view edge as the framing did. At
  // zoom 2 a picture of 800 × 400 gives a square of 200, which is then enlarged to 512.
  const { originX, originY, edge } = cropGeometry(picture, cropViewEdge, crop)
  const size = { width: avatarEdge, height: avatarEdge }
  const jpeg = await paint(size, { type: 'image/jpeg', quality: jpegQuality }, '头像裁剪失败，请重试。', canvas => {
    // JPEG has no transparency, and would turn it black.
    canvas.fillStyle = '#fff'
    canvas.fillRect(0, 0, avatarEdge, avatarEdge)
    canvas.imageSmoothingQuality = 'high'
    canvas.drawImage(image, originX, originY, edge, edge, 0, 0, avatarEdge, avatarEdge)
  })
  if (jpeg.size > largestAvatarBytes) throw new Error('图片压缩失败，请换一张试试。')
  return jpeg
}

async function paint(
  { width, height }: Size,
  encoding: ImageEncodeOptions,
  failureText: string,
  draw: (canvas: OffscreenCanvasRenderingContext2D) => void,
): Promise<Blob> {
  // Despite its name this is the drawing context; the canvas itself is `canvas.canvas`.
  const canvas = new OffscreenCanvas(width, height).getContext('2d')
  if (!canvas) throw new Error(failureText)
  try {
    draw(canvas)
    // Without `await` a failed conversion would bypass the `catch` and keep the browser's wording.
    return await canvas.canvas.convertToBlob(encoding)
  } catch (cause) {
    throw new Error(failureText, { cause })
  }
}

/** The browser's own words for this are English and name its internals. */
function unreadable(cause: unknown): never {
  throw new Error('这张图片暂时无法读取，请重新选择。', { cause })
}
