export interface Size {
  width: number
  height: number
}

export interface Point {
  x: number
  y: number
}

/** The width of one character of a label. No text of the maps is measured. */
export const labelCharWidth = 7.2

export function cutIntoPieces(text: string, length: number): string[] {
  const count = Math.ceil(text.length / length)
  return Array.from({ length: count }, (_, index) => text.slice(index * length, (index + 1) * length).trim())
}
