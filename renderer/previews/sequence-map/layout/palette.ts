/*
 * Supplies annotation colours by index and a border colour for any fill. Listed fills have a fixed
 * border, and others are darkened once and remembered.
 */
import { shadeColor } from './shade-color.ts'

const paletteBorderColors: ReadonlyMap<string, string> = new Map([
  ['#9DEAED', '#5EB5B8'],
  ['#8FDE8C', '#5CA35A'],
  ['#CFF283', '#8DB041'],
  ['#8CDEBD', '#4CA17F'],
  ['#F0A3CE', '#BD6295'],
  ['#F7C672', '#BD872B'],
  ['#F07F7F', '#AD4040'],
  ['#FAA887', '#B36446'],
  ['#F099F7', '#AB63B0'],
  ['#C59CFF', '#8A60C4'],
  ['#6B81FF', '#2E3B85'],
  ['#85A6FF', '#4C66AD'],
])

/**
 * A Map keeps insertion order, so reordering the entries above changes which colour each index
 * gets.
 */
const annotationPalette = [...paletteBorderColors.keys()]
const shadedBorders = new Map<string, string>()

export function colorByIndex(index: number): string | undefined {
  return annotationPalette[index % annotationPalette.length]
}

export function borderColorByIndex(index: number): string {
  return elementBorderColor(colorByIndex(index))
}

export function elementBorderColor(color: string | undefined): string {
  return color ? (paletteBorderColors.get(color) ?? borderColorOf(color)) : 'gray'
}

function borderColorOf(color: string): string {
  // A colour that can't be shaded serves as its own border.
  const border = shadedBorders.get(color) ?? shadeColor(-0.5, color) ?? color
  shadedBorders.set(color, border)
  return border
}
