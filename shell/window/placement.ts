import type { Browser } from '../chromium/chromium.ts'
import type { Bounds, Point, Size } from '../interface/geometry.ts'

/** A window that has no place yet goes in the middle of the main screen, and shrinks to fit it. */
export async function placeOnScreen({ session }: Browser, wanted: Size & Partial<Point>): Promise<Bounds> {
  const { x, y } = wanted
  if (x !== undefined && y !== undefined) return { ...wanted, x, y }
  const { screenInfos } = await session.send('Emulation.getScreenInfos')
  const screen = screenInfos.find(({ isPrimary }) => isPrimary) ?? screenInfos[0]
  if (!screen) return { x: 0, y: 0, ...wanted }
  const width = Math.min(wanted.width, screen.availWidth)
  const height = Math.min(wanted.height, screen.availHeight)
  return {
    x: screen.availLeft + Math.round((screen.availWidth - width) / 2),
    y: screen.availTop + Math.round((screen.availHeight - height) / 2),
    width,
    height,
  }
}
