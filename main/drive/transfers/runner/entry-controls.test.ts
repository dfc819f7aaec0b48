/*
 * Runs `nameOfCopy` on long, dotted and extensionless names and compares the whole result.
 */
import { expect, test } from 'vitest'
import { nameOfCopy } from './entry-controls.ts'

// The mark takes 11 characters: beside a 101-character extension, 255 - 11 - 101 leaves 143.
test.each([
  ['report.final.pdf', 'report.final (1a2b3c4d).pdf'],
  ['.env', '.env (1a2b3c4d)'],
  [`${'a'.repeat(250)}.txt`, `${'a'.repeat(210)} (1a2b3c4d).txt`],
  [`${'a'.repeat(150)}.${'b'.repeat(100)}`, `${'a'.repeat(143)} (1a2b3c4d).${'b'.repeat(100)}`],
  [`a.${'b'.repeat(250)}`, `a.${'b'.repeat(208)} (1a2b3c4d)`],
  [`${'a'.repeat(209)}🧬.txt`, `${'a'.repeat(209)} (1a2b3c4d).txt`],
])('the name of a copy keeps its extension and stays valid (%#)', (name, expected) => {
  expect(nameOfCopy(name, '1a2b3c4d')).toBe(expected)
})
