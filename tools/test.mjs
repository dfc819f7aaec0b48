// npm test [-- folder or file…]: without arguments, the checks and every test.
// npm test -- --changed[=commit]: the tests that are touched by what isn't committed, or by all since that commit.

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { listChanges, withLoaders } from './checks/changed.mjs'
import { fail, run, runPackage } from './run.mjs'
import { prepare } from './setup/prepare.mjs'

const filters = process.argv.slice(2)
const report = 'out/test-report.json'

function selection() {
  const option = filters.find(filter => /^--changed(=|$)/.test(filter))
  if (!option) return ['run', ...filters]
  const changes = listChanges(option.split('=')[1] ?? 'HEAD')
  if (changes.length === 0) {
    console.log('Nothing has changed, so no test was run.')
    process.exit(0)
  }
  return ['related', ...withLoaders(changes), '--run', ...filters.filter(filter => filter !== option)]
}

await prepare({ virtualDesktop: true })
if (filters.length === 0 && !run('node', ['tools/check.mjs'])) fail('The checks failed, so no test was run.')

rmSync(report, { force: true })
const passed = runPackage('vitest', ...selection(), '--reporter=default', '--reporter=json', `--outputFile=${report}`)

if (existsSync(report)) {
  const { numPassedTests, numFailedTests, numPendingTests, testResults } = JSON.parse(readFileSync(report, 'utf8'))
  for (const { status, fullName, failureMessages } of testResults.flatMap(file => file.assertionResults)) {
    if (status === 'passed' && failureMessages.length > 0) {
      console.log(`Passed only at the second try: ${fullName}\n${failureMessages[0]}`)
    }
  }
  // A file that doesn't load, or an error outside any test, fails the run without failing a test.
  const failed = passed ? 0 : Math.max(numFailedTests, 1)
  console.log(`${numPassedTests} passed, ${failed} failed${numPendingTests ? `, ${numPendingTests} skipped` : ''}`)
}
process.exit(passed ? 0 : 1)
