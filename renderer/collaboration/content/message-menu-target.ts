/** What in a message's row a menu was asked for. */
export interface MessageMenuTarget {
  image: HTMLImageElement | null
  /** Also true for a picture that hasn't loaded yet. */
  imageTarget: boolean
  source: string
  /** Which of the message's files it is. */
  refIndex: number | null
  /** Gets the focus back. */
  anchor: HTMLElement | null
}

export function messageMenuTarget(element: EventTarget | null): MessageMenuTarget {
  if (!(element instanceof Element))
    return { image: null, imageTarget: false, source: '', refIndex: null, anchor: null }
  const isOrnament = element.closest(
    '.collaboration-vl-sticker, .collaboration-vl-sticker-fallback, .collaboration-avatar',
  )
  const container = isOrnament
    ? null
    : element.closest('.collaboration-protected-image, .collaboration-file-card, [data-file-ref-index]')
  const image = element instanceof HTMLImageElement && !isOrnament ? element : (container?.querySelector('img') ?? null)
  const refIndex = element.closest<HTMLElement>('[data-file-ref-index]')?.dataset.fileRefIndex ?? ''
  return {
    image,
    imageTarget: image !== null || Boolean(container?.matches('.collaboration-protected-image')),
    source: image?.currentSrc ?? '',
    refIndex: /^\d+$/.test(refIndex) ? Number(refIndex) : null,
    anchor: element.closest<HTMLElement>('button, [tabindex]') ?? element.closest<HTMLElement>('[data-message-id]'),
  }
}
