// npm test [-- folder or file…]: without arguments, the checks and every test.

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { prepare } from './prepare.mjs'
import { fail, run, runPackage } from './run.mjs'

const filters = process.argv.slice(2)
const report = 'out/test-report.json'

await prepare({ virtualDesktop: true })
if (filters.length === 0 && !run('node', ['tools/check.mjs'])) fail('The checks failed, so no test was run.')

rmSync(report, { force: true })
const passed = runPackage(
  'vitest',
  'run',
  '--reporter=default',
  '--reporter=json',
  `--outputFile=${report}`,
  ...filters,
)

if (existsSync(report)) {
  const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(readFileSync(report, 'utf8'))
  // A file that doesn't load, or an error outside any test, fails the run without failing a test.
  const failed = passed ? 0 : Math.max(numFailedTests, 1)
  console.log(`${numPassedTests} passed, ${failed} failed${numPendingTests ? `, ${numPendingTests} skipped` : ''}`)
}
process.exit(passed ? 0 : 1)
