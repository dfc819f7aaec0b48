/*
 * Lays out the box that lists a group's names, using estimated character widths instead of
 * measured text. The names are first broken into rows, the rows give the width and height, and the
 * box is then moved to keep it inside the drawing.
 */
import { clamp } from '../../../../../lib/pure/clamp.ts'
import { cutIntoPieces, labelCharWidth, type Size } from '../../layout/size.ts'
import { lineHeight } from '../circle.ts'
import type { LabelGroup, OuterLabel } from './label-groups.ts'

const widestRow = 200
const margin = 2 * labelCharWidth

/**
 * Each name counts one extra character for its comma.
 */
const widthOf = (row: OuterLabel[]) => row.reduce((sum, { name }) => sum + (name.length + 1) * labelCharWidth, 0)

/** The box that lists a group's names: its rows, where their text begins, and its frame. */
export function layOutGroupBox({ labels, textCoor, textAnchor }: LabelGroup, size: Size) {
  const rows = rowsOfNames(labels, size.width)
  // No comma follows the last name.
  const width = Math.max(...rows.map(row => widthOf(row) - (row === rows.at(-1) ? labelCharWidth : 0)))
  const height = rows.length * lineHeight

  // Text anchored at its end runs to the left, so the box starts to the left of it too.
  const left = textCoor.x - (textAnchor === 'end' ? (labels[0].name.length + 3) * labelCharWidth : 0)
  const x = clamp(left, margin, size.width - margin - width)
  const y = clamp(textCoor.y - labelCharWidth, margin, size.height - margin - height)
  const frame = { x: x - labelCharWidth, y: y - labelCharWidth - 2, width: width + margin, height: height + margin }
  return { x, frame, rows: rows.map((names, index) => ({ names, y: y + (index + 0.5) * lineHeight })) }
}

function rowsOfNames(labels: OuterLabel[], areaWidth: number): OuterLabel[][] {
  const rows: OuterLabel[][] = []
  let open: OuterLabel[] | undefined
  for (const label of labels) {
    const nameWidth = label.name.length * labelCharWidth
    if (nameWidth > areaWidth) {
      // An area 100 wide gives pieces of 10 characters. The minimum of 1 matters in a tiny area,
      // where a length of 0 would make cutIntoPieces divide by zero.
      const pieceLength = Math.max(1, Math.floor((0.75 * areaWidth) / labelCharWidth))
      rows.push(...cutIntoPieces(label.name, pieceLength).map(name => [{ ...label, name }]))
      open = undefined
    } else if (open && widthOf(open) + nameWidth <= widestRow) open.push(label)
    else {
      open = [label]
      // The row is already in the result while it is open, so names pushed later still reach it.
      rows.push(open)
    }
  }
  return rows
}
