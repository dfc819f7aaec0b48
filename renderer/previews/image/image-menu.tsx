/*
 * Opens the desktop's picture menu at the pointer and gives the caller the failure text to draw,
 * if the request didn't succeed.
 */
import { type MouseEvent, useState } from 'react'
import { askDesktop } from '../../base/index.ts'
import './image-lightbox.css'

/** The system's menu for copying and saving a picture. Its failure stays until it is opened again. */
export function useImageMenu() {
  const [failure, setFailure] = useState<string>()

  async function openMenu(event: MouseEvent, name: string, dataURL: string): Promise<void> {
    // Both calls must precede the `await`: once the event's dispatch is over, they have no effect.
    event.preventDefault()
    event.stopPropagation()
    setFailure(undefined)
    const request = { name, dataURL, x: event.clientX, y: event.clientY }
    const result = await askDesktop(() => window.desktop.imageMenu(request), '图像操作未完成，请重试。')
    if (!result.ok) setFailure(result.message)
  }

  return { failure, openMenu }
}

export function ImageFailure({ message }: { message: string | undefined }) {
  // Undefined alone means no failure; an empty string would still draw the alert.
  if (message === undefined) return null
  return (
    <p className="vrd-history-image-error" role="alert">
      {message}
    </p>
  )
}
