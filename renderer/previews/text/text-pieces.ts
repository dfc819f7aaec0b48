export interface TextPiece {
  start: number
  text: string
  lines: number
}

/** Pieces end with a line. Only a line that is longer than a piece is cut, and never within a surrogate pair. */
export function splitIntoPieces(text: string, longestPiece = 16_384): TextPiece[] {
  const pieces: TextPiece[] = []
  for (let start = 0; start < text.length; ) {
    const stretch = text.slice(start, start + longestPiece)
    const isLast = start + stretch.length === text.length
    const piece = isLast ? stretch : stretch.slice(0, endOfPiece(stretch))
    pieces.push({ start, text: piece, lines: countLines(piece) })
    start += piece.length
  }
  return pieces
}

function endOfPiece(stretch: string): number {
  return stretch.lastIndexOf('\n') + 1 || stretch.length - (/[\ud800-\udbff]/.test(stretch.slice(-1)) ? 1 : 0)
}

function countLines(piece: string): number {
  let lines = piece.endsWith('\n') ? 0 : 1
  for (let at = piece.indexOf('\n'); at >= 0; at = piece.indexOf('\n', at + 1)) lines++
  return lines
}
