// npm run bench [name…]: runs tests/bench/<name>.bench.ts and prints one line a figure.

import { readdirSync } from 'node:fs'
import { importTypeScript } from './import-typescript.mjs'
import { fail } from './run.mjs'
import { prepare } from './setup/prepare.mjs'

/**
 * `start.bench.ts` gives `start`; other files give an empty list, which `flatMap` drops.
 */
const known = readdirSync('tests/bench').flatMap(file => file.match(/^(.+)\.bench\.ts$/)?.[1] ?? [])
const names = process.argv.length > 2 ? process.argv.slice(2) : known
// Checked before the preparation, so a mistyped name costs no build.
if (!names.every(name => known.includes(name))) fail(`There are these benches: ${known.join(', ')}`)

await prepare({ virtualDesktop: true })

for (const name of names) {
  const { default: bench } = await importTypeScript(`tests/bench/${name}.bench.ts`)
  for await (const figure of bench()) console.log(describe(figure))
}

function describe({ name, value, unit, goal }) {
  // Three significant digits: 1234.5 becomes 1230.
  const amount = number => `${Number(number.toPrecision(3))} ${unit}`.trim()
  // The goal is compared with the unrounded value, so 100.4 against at most 100 prints as 100, yet
  // `short`.
  const [wanted, met] =
    'atMost' in goal
      ? [`at most ${amount(goal.atMost)}`, value <= goal.atMost]
      : [`at least ${amount(goal.atLeast)}`, value >= goal.atLeast]
  return `${name}: ${amount(value)} (goal ${wanted}) ${met ? 'ok' : 'short'}`
}
