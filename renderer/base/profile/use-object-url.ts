import { useEffect, useState } from 'react'
import { SharedByKey } from '../../../lib/pure/shared-by-key.ts'

// Chromium takes a millisecond to make one, and a list draws the same few avatars again and again as it scrolls.
const objectUrls = new SharedByKey(
  (blob: Blob) => URL.createObjectURL(blob),
  // A view that is drawn as the last one goes has begun to load it.
  url => void setTimeout(() => URL.revokeObjectURL(url), 1000),
)

/** An address for a blob, released when no view shows it any more. Empty without a blob. */
export function useObjectUrl(blob: Blob | null | undefined): string {
  const [url, setUrl] = useState(() => (blob && objectUrls.find(blob)) || '')
  useEffect(() => {
    if (!blob) return
    const { value, release } = objectUrls.hold(blob)
    setUrl(value)
    return release
  }, [blob])
  return blob ? url : ''
}
