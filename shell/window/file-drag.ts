import { toRgba } from '../desktop/pixels.ts'
import type { Bitmap } from '../interface/images.ts'
import type { WindowPage } from './window-page.ts'

export async function startFileDrag(
  { browser, session, helper }: WindowPage,
  path: string,
  icon: Bitmap,
): Promise<boolean> {
  const objectId = await helper.callForObject('prepareDrag')
  await session.send('DOM.setFileInputFiles', { files: [path], objectId })
  session.post('Runtime.releaseObject', { objectId })

  const { width, height } = icon
  const pointer = await helper.call('placeDragHandle', { width, height, rgba: [...toRgba(icon)] })
  if (!pointer) return false
  // Chromium keeps a drag inside the page while a session that has pressed the mouse is attached.
  const mouse = await browser.targets.attach(session.targetId)
  await mouse.send('Input.dispatchMouseEvent', { type: 'mousePressed', button: 'left', clickCount: 1, ...pointer })
  await browser.targets.detach(mouse)
  return helper.call('dragOutcome')
}
