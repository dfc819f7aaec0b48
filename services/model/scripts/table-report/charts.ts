/*
 * Builds line and bar charts as SVG text. Each chart derives a scale from its values, places its
 * marks with it and hands them to `framed`, which adds the title, the grid, the tick labels and
 * the name of the x axis. Data reaches the SVG either as numbers or as escaped text.
 */
import { type NumberColumn, shown } from './table.ts'

export interface Chart {
  title: string
  svg: string
}

interface Scale {
  ticks: number[]
  /** The place of a value, in pixels. */
  at(value: number): number
}

const colours = ['#0b646c', '#95590c', '#2c65a3', '#a83e4f', '#4c7021', '#74529b']
/**
 * Each series needs a colour and a place in the legend, so callers of `lineChart` must pass no
 * more than this.
 */
export const mostSeries = colours.length

const chartWidth = 720
const chartHeight = 440
const plot = { left: 72, right: 688, top: 84, bottom: 376 }
const longestLabel = 10

export function lineChart(along: NumberColumn, series: NumberColumn[]): Chart {
  const x = scaleOf(along.values, plot.left, plot.right)
  // Runs from bottom to top because y grows downwards in SVG.
  const y = scaleOf(
    series.flatMap(({ values }) => values),
    plot.bottom,
    plot.top,
  )
  const curves = series.flatMap(({ name, values }, index) => {
    // A row that lacks either value is left out, and the line then joins its neighbours across the
    // gap.
    const points = values.flatMap((value, row) => {
      const place = along.values[row]
      return value === undefined || place === undefined ? [] : [`${x.at(place)},${y.at(value)}`]
    })
    const legendX = plot.left + (index * (plot.right - plot.left)) / mostSeries
    return [
      `<polyline points="${points.join(' ')}" fill="none" stroke="${colours[index]}" stroke-width="2"/>`,
      `<circle cx="${legendX + 4}" cy="58" r="4" fill="${colours[index]}"/>`,
      label(legendX + 14, 62, shortened(name), 'start'),
    ]
  })
  const ticks = x.ticks.map(tick => label(x.at(tick), plot.bottom + 20, shown(tick)))
  const subject = series.length > 1 ? '各列' : `“${series[0]?.name}”`
  return framed(`${subject}随“${along.name}”的变化`, along.name, y, [...ticks, ...curves])
}

export function barChart(title: string, groupName: string, bars: { label: string; value: number }[]): Chart {
  // The added 0 keeps the baseline inside the plot, so bars can start there and negative ones hang
  // below it.
  const y = scaleOf([0, ...bars.map(({ value }) => value)], plot.bottom, plot.top)
  const slot = (plot.right - plot.left) / bars.length
  const width = Math.min(72, slot * 0.6)
  const marks = bars.flatMap((bar, index) => {
    const middle = Math.round(plot.left + slot * (index + 0.5))
    // The label goes above the upper end, which for a negative bar is the zero line.
    const top = Math.min(y.at(0), y.at(bar.value))
    return [
      `<path d="M${middle} ${y.at(0)}V${y.at(bar.value)}" stroke="${colours[0]}" stroke-width="${width}"/>`,
      label(middle, top - 6, shown(bar.value)),
      label(middle, plot.bottom + 20, shortened(bar.label)),
    ]
  })
  return framed(title, groupName, y, marks)
}

function framed(title: string, xName: string, y: Scale, marks: string[]): Chart {
  const grid = y.ticks.flatMap(tick => [
    `<path d="M${plot.left} ${y.at(tick)}H${plot.right}" stroke="#dbe3e2"/>`,
    label(plot.left - 10, y.at(tick) + 4, shown(tick), 'end'),
  ])
  const svg = [
    `<svg xmlns="http://www.w3.org/2000/svg" width="${chartWidth}" height="${chartHeight}" viewBox="0 0 ${chartWidth} ${chartHeight}" font-family="sans-serif" font-size="12" fill="#536367">`,
    `<rect width="${chartWidth}" height="${chartHeight}" fill="#fff"/>`,
    `<text x="${plot.left}" y="34" font-size="16" fill="#18262a">${escaped(title)}</text>`,
    label((plot.left + plot.right) / 2, plot.bottom + 46, xName),
    ...grid,
    ...marks,
    '</svg>',
  ]
  return { title, svg: svg.join('\n') }
}

/** Spans the values with about five round steps. */
function scaleOf(values: NumberColumn['values'], from: number, to: number): Scale {
  // At least one value must be defined, since the minimum of none is Infinity.
  const given = values.filter(value => value !== undefined)
  const least = Math.min(...given)
  const most = Math.max(...given)
  // Equal values have a range of 0, whose logarithm is useless; their size stands in, or 1 if they
  // are zero.
  const roughStep = (most - least || Math.abs(most) || 1) / 5
  const magnitude = 10 ** Math.floor(Math.log10(roughStep))
  // Values from 0.05 to 1.51 give a rough step of 0.292 and a magnitude of 0.1, hence a step of
  // 0.5 and ticks from 0 to 2. A rough step of 0.7 exceeds all three factors and is rounded up to
  // 1.
  const step = magnitude * ([1, 2, 5].find(factor => factor * magnitude >= roughStep) ?? 10)
  const first = Math.floor(least / step)
  // With nothing but zeros both ends are 0; one step at least keeps `at` from dividing by zero.
  const steps = Math.max(1, Math.ceil(most / step) - first)
  return {
    ticks: Array.from({ length: steps + 1 }, (_, index) => (first + index) * step),
    at: value => Number((from + ((to - from) * (value / step - first)) / steps).toFixed(1)),
  }
}

function label(x: number, y: number, text: string, anchor = 'middle'): string {
  return `<text x="${x}" y="${y}" text-anchor="${anchor}">${escaped(text)}</text>`
}

function shortened(text: string): string {
  // Spreading splits by code point, so no surrogate pair is torn. Ten characters stay whole;
  // eleven become nine and an ellipsis.
  const characters = [...text]
  return characters.length > longestLabel ? `${characters.slice(0, longestLabel - 1).join('')}…` : text
}

function escaped(text: string): string {
  // XML 1.0 forbids most control characters, and a single one could make the picture unreadable.
  return text.replaceAll(/[&<>]/g, character => `&#${character.charCodeAt(0)};`).replaceAll(/\p{Cc}/gu, ' ')
}
