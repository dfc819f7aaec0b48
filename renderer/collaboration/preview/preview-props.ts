import type { KeyboardEvent } from 'react'

export interface GalleryState {
  previous: boolean
  next: boolean
  /** A page of messages is being searched for a picture. */
  busy: boolean
  /** The next picture is loading, and the last one still shows. */
  pending: boolean
  message: string
  position: string
  move(direction: 'before' | 'after'): void
}

/** What its bar says, unless something else has happened. */
export function galleryStatus({ busy, pending, message, position }: GalleryState): string {
  if (busy) return '正在查找图片…'
  return pending ? '正在加载下一张…' : message || position
}

/** What the picture viewer and the file dialog both get. */
export interface PreviewProps {
  name: string
  loading: boolean
  /** Shown in the file's place. */
  error: string
  actionError: string
  gallery?: GalleryState
  downloading: boolean
  saving: boolean
  saved: boolean
  onDownload: () => void
  onSave?: () => void
  onRetry: () => void
  onClose: () => void
}

export function isPlainKey({ altKey, ctrlKey, metaKey, defaultPrevented, nativeEvent }: KeyboardEvent): boolean {
  return !(altKey || ctrlKey || metaKey || defaultPrevented || nativeEvent.isComposing)
}

export function pageByArrowKey(event: KeyboardEvent, gallery: GalleryState | undefined): void {
  if (!gallery || gallery.busy || (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight')) return
  event.preventDefault()
  gallery.move(event.key === 'ArrowLeft' ? 'before' : 'after')
}
