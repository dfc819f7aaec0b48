/*
 * Draws code as React nodes, plain at first and coloured once the highlighter has arrived. The
 * views share one loader, so the import runs once for them all. The highlighter returns strings
 * and nested pieces, and each string passes through the caller's `drawText`.
 */
import { createElement, Fragment, type ReactNode, useMemo } from 'react'
import type { Code } from './elements.tsx'
import type { CodePiece } from './highlight.ts'
import { OnDemand, useOnDemand } from './on-demand.ts'

const highlighterModule = new OnDemand(() => import('./highlight.ts'))

type DrawText = (text: string) => ReactNode

/** Code is plain until the highlighter is loaded, and while it grows: it would be coloured anew for every word. */
export function useColouredCode({ text, language, growing }: Code, drawText: DrawText) {
  const highlighter = useOnDemand(highlighterModule)
  // `drawText` is a dependency: a caller that passes a new function at each render has the text
  // highlighted again each time.
  return useMemo(() => {
    const coloured = highlighter && !growing ? highlighter.highlight(text, language) : { language, pieces: [text] }
    return { language: coloured.language, content: drawPieces(coloured.pieces, drawText) }
  }, [highlighter, text, language, growing, drawText])
}

function drawPieces(pieces: CodePiece[], drawText: DrawText): ReactNode {
  return pieces.map((piece, key) =>
    typeof piece === 'string'
      ? createElement(Fragment, { key }, drawText(piece))
      : createElement('span', { key, className: piece.className }, drawPieces(piece.pieces, drawText)),
  )
}
