/*
 * Turns short texts such as "0-10 5-15" into map elements and ranges back into such text.
 */
import type { MapElement, Range } from './map-element.ts'

export function anElement(start: number, end: number, fields: Partial<MapElement> = {}): MapElement {
  // `fields` comes last and overrides any default; equal ranges otherwise share an id.
  return { id: `${start}-${end}`, name: '', start, end, direction: 0, ...fields }
}

/** From "0-10 5-15". */
export function elementsOf(ranges: string): MapElement[] {
  return Array.from(ranges.matchAll(/(\d+)-(\d+)/g), ([, start, end]) => anElement(Number(start), Number(end)))
}

export function textOfRanges(ranges: Range[]): string {
  return ranges.map(({ start, end }) => `${start}-${end}`).join(' ')
}
