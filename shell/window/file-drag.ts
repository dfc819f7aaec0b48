import { toRgba } from '../desktop/pixels.ts'
import type { Bitmap } from '../interface/images.ts'
import type { WindowPage } from './window-page.ts'

export async function startFileDrag({ session, helper }: WindowPage, path: string, icon: Bitmap): Promise<boolean> {
  const objectId = await helper.callForObject('prepareDrag')
  await session.send('DOM.setFileInputFiles', { files: [path], objectId })
  session.post('Runtime.releaseObject', { objectId })

  const { width, height } = icon
  const pointer = await helper.call('placeDragHandle', { width, height, rgba: [...toRgba(icon)] })
  if (!pointer) return false
  // Despite its name this sends a plain press. After `dispatchMouseEvent`, Chromium would keep the drag for the debugger.
  const press = { x: Math.round(pointer.x), y: Math.round(pointer.y), button: 'left', clickCount: 1 } as const
  await session.send('Input.emulateTouchFromMouseEvent', { type: 'mousePressed', ...press })
  return helper.call('dragOutcome')
}
