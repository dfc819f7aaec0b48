/*
 * Reads `tokens.css` as text and checks that ink colours stand out enough from the grounds they
 * lie on. `channelsOf` looks a token up, `colourOf` flattens a stack of them, and `contrast`
 * compares the luminance of two stacks. Each row of the table pairs all its inks with all its
 * grounds.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

type Colour = [red: number, green: number, blue: number]

const tokens = readFileSync(new URL('tokens.css', import.meta.url), 'utf8')

/** The colour on screen when the named tokens lie on each other, the lowest first. */
function colourOf(layers: string): Colour {
  return layers.split(' + ').reduce<Colour>(
    ([belowRed, belowGreen, belowBlue], name) => {
      // A hex token has three channels, so its alpha falls back to 1. Red alone falls back to NaN,
      // which is enough to spoil the whole ratio of an unknown token.
      const [red = Number.NaN, green = 0, blue = 0, alpha = 1] = channelsOf(name)
      // White at alpha 0.1 over black gives 255 * 0.1 + 0 * 0.9 = 25.5.
      const blend = (above: number, below: number) => above * alpha + below * (1 - alpha)
      return [blend(red, belowRed), blend(green, belowGreen), blend(blue, belowBlue)]
    },
    [0, 0, 0],
  )
}

function channelsOf(name: string): number[] {
  const value = new RegExp(`--vrd-color-${name}: ([^;]+);`).exec(tokens)?.[1] ?? ''
  // Needs all six digits: `#ff8000` is cut at 1, 3 and 5 into 255, 128 and 0.
  if (value.startsWith('#')) return [1, 3, 5].map(start => Number.parseInt(value.slice(start, start + 2), 16))
  return value.match(/[\d.]+/g)?.map(Number) ?? []
}

function luminance([red, green, blue]: Colour): number {
  const linear = (channel: number) => (channel <= 10 ? channel / 255 / 12.92 : ((channel / 255 + 0.055) / 1.055) ** 2.4)
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue)
}

function contrast(ink: string, ground: string): number {
  // The 0.05 keeps black from dividing by zero: black on white is 1.05 / 0.05 = 21, whichever of
  // the two is the ink.
  const both = [ink, ground].map(layers => luminance(colourOf(layers)) + 0.05)
  return Math.max(...both) / Math.min(...both)
}

const plain = ['surface', 'sunken', 'bench']
const underStates = plain.flatMap(ground => ['hover', 'press', 'selected'].map(state => `${ground} + ${state}`))
const tints = ['accent-soft', 'success-soft', 'warning-soft', 'danger-soft']

test.each([
  { inks: ['text', 'muted'], grounds: [...plain, ...underStates, ...tints], least: 4.5 },
  { inks: ['accent', 'success', 'warning', 'danger'], grounds: [...plain, ...tints], least: 4.5 },
  { inks: [1, 2, 3, 4, 5, 6].map(number => `data-${number}`), grounds: plain, least: 4.5 },
  { inks: ['on-fill'], grounds: ['accent', 'accent-strong', 'danger', 'text'], least: 4.5 },
  { inks: ['border-control'], grounds: ['surface'], least: 3 },
  { inks: ['focus'], grounds: [...plain, ...underStates, ...tints], least: 3 },
])('$inks stand out from their grounds by $least to 1', ({ inks, grounds, least }) => {
  const pairs = inks.flatMap(ink => grounds.map(ground => ({ ink, ground, ratio: contrast(ink, ground) })))
  // Written so that a token that can't be read, whose ratio is NaN, fails.
  expect(pairs.filter(({ ratio }) => !(ratio >= least))).toEqual([])
})
