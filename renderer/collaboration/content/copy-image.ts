import { messageOf } from '../../../lib/pure/text/message-of.ts'
import type { MessageMenuTarget } from './message-menu-target.ts'

const smallestVisiblePx = 2

/** The window never reads a picture's bytes: the desktop copies what is drawn at a point, so it must be visible there. */
export async function copyImageAtCentre(image: HTMLImageElement, source: string): Promise<void> {
  // By then the menu that asked for it has gone.
  await new Promise(requestAnimationFrame)
  const isShown = image.isConnected && image.currentSrc === source && image.complete && image.naturalWidth > 0
  const box = image.getBoundingClientRect()
  const left = Math.max(0, box.left)
  const right = Math.min(innerWidth, box.right)
  const top = Math.max(0, box.top)
  const bottom = Math.min(innerHeight, box.bottom)
  if (!isShown || Math.min(right - left, bottom - top) < smallestVisiblePx) throw new Error('IMAGE_UNAVAILABLE')
  const point = { x: Math.floor((left + right) / 2), y: Math.floor((top + bottom) / 2) }
  if (document.elementFromPoint(point.x, point.y) !== image) throw new Error('IMAGE_OBSCURED')
  const answer = await window.desktop.copyImageAt(point)
  if (!answer.ok) throw new Error(answer.code)
}

/** Fails with a sentence for the user. */
export async function copyMessageImage({ image, source }: MessageMenuTarget): Promise<void> {
  if (!image) throw new Error('图片暂不可用，请加载完成后重试。')
  try {
    await copyImageAtCentre(image, source)
  } catch (cause) {
    const isCovered = messageOf(cause) === 'IMAGE_OBSCURED'
    throw new Error(isCovered ? '图片已被遮挡，请关闭遮挡内容后重试。' : '图片暂不可用，请回到该图片后重试。', {
      cause,
    })
  }
}
