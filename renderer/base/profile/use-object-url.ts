import { useEffect, useState } from 'react'
import { SharedByKey } from '../../../lib/pure/shared-by-key.ts'

// Chromium takes a millisecond to make one, and a list draws the same few avatars again and again as it scrolls.
const objectUrls = new SharedByKey(
  (blob: Blob) => URL.createObjectURL(blob),
  // A view that is drawn as the last one goes has begun to load it.
  url => void setTimeout(() => URL.revokeObjectURL(url), 1000),
)

/** An address for a blob, released when no view shows it any more. Empty without a blob, and until it has one. */
export function useObjectUrl(blob: Blob | null | undefined): string {
  const [held, setHeld] = useState<{ blob: Blob; url: string }>()
  useEffect(() => {
    if (!blob) return
    const { value, release } = objectUrls.hold(blob)
    setHeld({ blob, url: value })
    return release
  }, [blob])
  if (!blob) return ''
  // A view may go on to the next person: the last one's picture must not stand beside that name, not for a frame.
  return held?.blob === blob ? held.url : (objectUrls.find(blob) ?? '')
}
