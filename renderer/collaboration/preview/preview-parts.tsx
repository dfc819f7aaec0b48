/*
 * Holds the notes and the gallery bar that surround a previewed file. They keep no state of their
 * own: texts, gallery and retry come in as props, and `useFocusKept` only moves the document's
 * focus.
 */
import { type RefObject, useEffect } from 'react'
import { useMessages } from '../../i18n/index.ts'
import { Button, Icon, IconButton } from '../../ui/index.ts'
import type { GalleryState } from './preview-props.ts'

export function PreviewWaiting({ text }: { text?: string }) {
  const { translate } = useMessages('collaboration')
  return (
    <p role="status" className="collaboration-preview-note">
      <Icon name="LoaderCircle" data-spin />
      {text ?? translate('direct.previewLoading')}
    </p>
  )
}

export function PreviewFailure({ text, onRetry }: { text: string; onRetry: () => void }) {
  return (
    <div role="alert" className="collaboration-preview-note">
      {text}
      <Button onClick={() => onRetry()}>重试预览</Button>
    </div>
  )
}

export function GalleryBar({ gallery, status }: { gallery?: GalleryState; status: string }) {
  // An arrow is disabled without a picture on its side and while a search is busy. A `pending`
  // picture doesn't disable it, so one can step on before it has loaded.
  const step = (direction: 'before' | 'after', isThere = false) => ({
    disabled: !isThere || gallery?.busy,
    onClick: () => gallery?.move(direction),
  })
  return (
    <nav className="collaboration-gallery-bar" aria-label="浏览会话图片" data-gallery-navigation>
      {gallery && <IconButton icon="ChevronLeft" label="上一张图片" {...step('before', gallery.previous)} />}
      <span role="status">{status}</span>
      {gallery && <IconButton icon="ChevronRight" label="下一张图片" {...step('after', gallery.next)} />}
    </nav>
  )
}

/** A button that has just been disabled hears no keys any more, so the focus goes to `home`. */
export function useFocusKept(home: RefObject<HTMLElement | null>): void {
  // Has no dependency list on purpose, as any render may disable the focused button. `body` covers
  // a focused element that was removed.
  useEffect(() => {
    if (document.activeElement?.matches('body, :disabled')) home.current?.focus({ preventScroll: true })
  })
}
