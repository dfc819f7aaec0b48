/*
 * Builds the drawings of all agent symbols from a few small shape helpers. Each helper returns an
 * SVG element, `wheel` and `rosette` return lists of them, and `glyph` wraps them into a component
 * without props. The elements are made once, when the module loads, and are reused at each
 * drawing. They carry no colours of their own, only references to the three CSS properties that
 * `AgentSymbolGlyph` sets on the surrounding `svg`.
 */
import { createElement, Fragment, type ReactNode, type SVGAttributes } from 'react'
import type { AgentSymbolId } from '../../../common/conversation/index.ts'

/**
 * The shape helpers spread this onto their element, so one parameter covers fills, outlines and
 * opacity.
 */
type Paint = SVGAttributes<SVGElement>

/**
 * These three resolve only inside an element that defines the properties. The names must match
 * those in the inline style of `AgentSymbolGlyph`.
 */
const main = 'var(--as-main)'
const light = 'var(--as-light)'
const dark = 'var(--as-dark)'

/**
 * Sets no fill, so the shape inherits `fill="none"` from the `svg` and stays hollow.
 */
const line = (stroke: string, strokeWidth: number, opacity?: number): Paint => ({ stroke, strokeWidth, opacity })
const roundLine = (stroke: string, width: number, opacity?: number): Paint => ({
  ...line(stroke, width, opacity),
  strokeLinecap: 'round',
})

/** A colour alone fills. */
const painted = (paint: Paint | string): Paint => (typeof paint === 'string' ? { fill: paint } : paint)
/**
 * The path data here uses capital commands, which are absolute canvas coordinates.
 */
const path = (d: string, paint: Paint | string) => <path d={d} {...painted(paint)} />
const disc = (cx: number, cy: number, r: number, paint: Paint | string) => (
  <circle cx={cx} cy={cy} r={r} {...painted(paint)} />
)
/**
 * The centre is fixed on the vertical middle line. To stand elsewhere an ellipse has to be turned,
 * as `wheel` does with the petals of `bloom`.
 */
const ellipse = (cy: number, rx: number, ry: number, paint: Paint | string) => (
  <ellipse cx={16} cy={cy} rx={rx} ry={ry} {...painted(paint)} />
)
/**
 * With only `rx` given, SVG rounds the corners by the same amount vertically. An outline is
 * centred on the edge: the box of `knot` at x 4 with a stroke of 3.4 begins at 2.3.
 */
const box = (x: number, y: number, width: number, height: number, rx: number, paint: Paint | string) => (
  <rect x={x} y={y} width={width} height={height} rx={rx} {...painted(paint)} />
)
/**
 * `reach` runs from the centre to a corner, so a diamond at 16, 16 with reach 3.5 spans 12.5 to
 * 19.5 both ways. The pairs after the first are read as straight lines.
 */
const diamond = (x: number, y: number, reach: number, colour: string) =>
  path(`M${x} ${y - reach} ${x + reach} ${y} ${x} ${y + reach} ${x - reach} ${y}Z`, colour)

/**
 * Rotates clockwise about the canvas centre, so a shape drawn at the top swings round to its
 * place. In `corona`, twelve colours make steps of 30 degrees, and the fourth ray, turned by 90,
 * starts at 29, 16 instead of 16, 3.
 */
const turned = (degrees: number, shape: ReactNode) => <g transform={`rotate(${degrees} 16 16)`}>{shape}</g>
/** One shape for each colour, in even steps about the centre. */
const wheel = (colours: string[], shape: (colour: string) => ReactNode) =>
  colours.map((colour, step) => turned((360 / colours.length) * step, shape(colour)))
/**
 * Returns a list to be spread into `glyph`. The ring, 1.35 wide on radius 3.8, covers about 3.1 to
 * 4.5 and so leaves the main colour visible on both sides. Centres 12 apart with radius 5.7 leave
 * a gap of 0.6 between neighbours.
 */
const rosette = (x: number, y: number) => [
  disc(x, y, 5.7, main),
  disc(x, y, 3.8, line(light, 1.35)),
  disc(x, y, 1.4, dark),
]

/**
 * Passes the shapes as separate arguments, for which React wants no keys. A list handed over whole
 * would need them, so the results of `wheel` and `rosette` are spread.
 */
const glyph =
  (...shapes: ReactNode[]) =>
  () =>
    createElement(Fragment, null, ...shapes)

/** On a canvas of 32 × 32, each shape over those before it. */
export const agentSymbolGlyphs: Record<AgentSymbolId, () => ReactNode> = {
  bloom: glyph(
    ...wheel([main, light, main, dark, main, light, main, dark], colour => ellipse(8.3, 2.75, 5.8, colour)),
    disc(16, 16, 3.4, main),
    disc(15.3, 15.2, 1.35, light),
  ),
  globe: glyph(
    disc(16, 16, 12, main),
    ellipse(16, 5.5, 12, line(dark, 1.4, 0.65)),
    path('M4.6 12.4Q16 7.4 27.4 12.4M4.6 19.6Q16 24.6 27.4 19.6M4 16H28', line(dark, 1.2, 0.55)),
    path('M7 10Q9.5 6.2 14 5.2', roundLine(light, 2.2, 0.8)),
  ),
  rosette: glyph(...rosette(10, 10), ...rosette(22, 10), ...rosette(10, 22), ...rosette(22, 22)),
  compass: glyph(
    disc(16, 16, 11, { fill: main, opacity: 0.3 }),
    ...wheel([main, light, main, light], colour => path('M16 2.7 20 12.4 16 10.4 12 12.4Z', colour)),
    path('M16 6V26M6 16H26', roundLine(dark, 1.5)),
    diamond(16, 16, 3.5, light),
  ),
  spark: glyph(
    path(
      'M16 2.5 19.1 10 25.5 6.5 22 12.9 29.5 16 22 19.1 25.5 25.5 19.1 22 16 29.5 12.9 22 6.5 25.5 10 19.1 2.5 16 10 12.9 6.5 6.5 12.9 10Z',
      main,
    ),
    diamond(16, 16, 6, light),
    disc(16, 16, 2.5, dark),
  ),
  clover: glyph(
    ...wheel([light, main, dark, main], colour => disc(16, 9.5, 6.5, colour)),
    diamond(16, 16, 5.5, main),
    disc(15, 15, 2, { fill: light, opacity: 0.55 }),
  ),
  prism: glyph(
    path('M16 3 27 9.5V22.5L16 29 5 22.5V9.5Z', main),
    path('M16 3V29L5 22.5V9.5Z', light),
    path('M16 3 21 11V22L16 29Z', dark),
    path('M5 9.5 16 15.8 27 9.5M5 22.5 16 16 27 22.5', line(dark, 1.2, 0.6)),
  ),
  orbit: glyph(
    turned(-38, ellipse(16, 13, 6, line(main, 2.8))),
    disc(16, 16, 6.5, main),
    disc(14.2, 14.1, 2.6, light),
    disc(25.8, 8.4, 2.9, dark),
  ),
  pinwheel: glyph(
    ...wheel([main, light, main, dark], colour =>
      path('M16 16C9.5 16.5 4.8 13.5 4.4 7.9 11 5.5 16.5 9 16 16Z', colour),
    ),
    disc(16, 16, 2.2, light),
  ),
  fan: glyph(
    path('M16 28 3.5 15Q3.5 9.5 6.4 5.8L16 10Z', dark),
    path('M16 28 6.4 5.8Q11 3 16 4.5Z', main),
    path('M16 28V4.5Q22 3.5 26.3 7.5Z', light),
    path('M16 28 26.3 7.5Q29.8 12.5 27.8 18Z', main),
    disc(16, 26, 2, dark),
  ),
  ripple: glyph(
    path('M25.6 8.7A12 12 0 1 0 27.2 20.3', roundLine(main, 3)),
    path('M21.7 11.6A7.3 7.3 0 1 0 22.4 19.5', roundLine(light, 2.8)),
    disc(16, 16, 2.8, dark),
    disc(27.5, 15.2, 2.2, light),
  ),
  pimbud: glyph(
    path('M15 28V17', roundLine(dark, 3)),
    path('M16 20C7 21 3 15 4 6 12 6 17 11 16 20Z', main),
    path('M16 21C14.5 11 20 5 29 5 30 14 25 21 16 21Z', light),
    path('M8 11 15 19M24 10 17 19', roundLine(dark, 1.2, 0.6)),
  ),
  cube: glyph(
    path('M16 3 28 10 16 17 4 10Z', light),
    path('M4 10 16 17V29L4 22Z', main),
    path('M16 17 28 10V22L16 29Z', dark),
    path('M10 6.5 22 13.5V25.4', line(main, 1.5)),
  ),
  knot: glyph(
    box(4, 10, 24, 12, 6, line(main, 3.4)),
    box(10, 4, 12, 24, 6, line(light, 3.4)),
    path('M11 10H21M11 22H21', line(dark, 3.4)),
  ),
  lattice: glyph(...wheel([main, light, main, dark], colour => diamond(16, 9, 6.5, colour))),
  helix: glyph(
    path('M11 8H21M10 16H22M11 24H21', roundLine(dark, 2)),
    path('M8 4C8 14 27 15 20 28', roundLine(main, 3.8)),
    path('M24 4C24 14 5 15 12 28', roundLine(light, 3.8)),
  ),
  mosaic: glyph(
    box(4, 4, 11, 11, 3.5, main),
    path('M18 4H25A3 3 0 0 1 28 7V15H18Z', light),
    box(4, 18, 11, 10, 3.5, dark),
    path('M18 18H28V24.5A3.5 3.5 0 0 1 24.5 28H18Z', main),
  ),
  corona: glyph(
    ...wheel(Array(4).fill([light, main, main]).flat(), colour => path('M16 3V8', roundLine(colour, 2.8))),
    disc(16, 16, 4.5, main),
    disc(15, 15, 1.6, light),
  ),
  comet: glyph(
    path('M28 4C21 7 12 10.5 6.5 15A7.4 7.4 0 1 0 17 25.5C21.5 20 25 11 28 4Z', main),
    path('M28 4C25 11 21.5 20 17 25.5A7.4 7.4 0 0 1 6.5 25.5C14 26 20 17 28 4Z', dark),
    path('M22 10 9.5 17.5A3 3 0 1 0 13.5 21.5Z', light),
  ),
  triad: glyph(...wheel([light, main, dark], colour => ellipse(9.5, 5.3, 7.6, colour)), disc(16, 16, 2.8, main)),
}
