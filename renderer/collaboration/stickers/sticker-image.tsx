/*
 * Draws the shipped picture of a sticker part, or its label as text when the part doesn't resolve
 * or the picture fails to load.
 */
import { useState } from 'react'
import type { StickerPart } from '../../../common/collaboration/index.ts'
import { resolveSticker, stickerAssetUrls } from './sticker-pack.ts'

/** The message menu tells a sticker from a picture by these two classes. */
export function StickerImage({ part, size = 144 }: { part: StickerPart; size?: number }) {
  // Holds the id rather than a flag, so a part that changes to another sticker gets a fresh try.
  const [failedId, setFailedId] = useState<string>()
  const sticker = resolveSticker(part)
  if (!sticker || sticker.sticker_id === failedId) {
    return <span className="collaboration-vl-sticker-fallback">[VL表情：{part.label || '暂不可用'}]</span>
  }
  return (
    <img
      className="collaboration-vl-sticker"
      src={stickerAssetUrls[sticker.sticker_id]}
      alt={`VL 表情：${sticker.label}`}
      width={size}
      height={size}
      draggable={false}
      onError={() => setFailedId(sticker.sticker_id)}
    />
  )
}
