import { memo } from 'react'
import { splitIntoPieces } from './text-pieces.ts'

/** Laid out whole, twenty megabytes hold the window for minutes. The browser skips the pieces that are far away. */
export const LargeText = memo(function LargeText({ text }: { text: string }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
    <pre className="vrd-large-text" tabIndex={0}>
      {splitIntoPieces(text).map(piece => (
        <span key={piece.start} style={{ containIntrinsicHeight: `auto ${piece.lines}lh` }}>
          {piece.text}
        </span>
      ))}
    </pre>
  )
})
