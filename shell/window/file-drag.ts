import { toRgba } from '../desktop/pixels.ts'
import type { Bitmap } from '../interface/images.ts'
import type { WindowPage } from './window-page.ts'

/** Chromium takes a shorter way for a click. */
const DRAG_DISTANCE = 8

export async function startFileDrag({ session, helper }: WindowPage, path: string, icon: Bitmap): Promise<boolean> {
  const objectId = await helper.callForObject('prepareDrag')
  await session.send('DOM.setFileInputFiles', { files: [path], objectId })
  session.post('Runtime.releaseObject', { objectId })

  const { width, height } = icon
  const pointer = await helper.call('placeDragHandle', { width, height, rgba: [...toRgba(icon)] })
  if (!pointer) return false
  const held = { button: 'left', buttons: 1, ...pointer } as const
  await session.send('Input.dispatchMouseEvent', { ...held, type: 'mousePressed', clickCount: 1 })
  await session.send('Input.dispatchMouseEvent', { ...held, type: 'mouseMoved', x: pointer.x + DRAG_DISTANCE })
  return helper.call('removeDragHandle')
}
