/*
 * Guards the table that leads from a changed file to the tests that run a built program. The
 * samples pin down what withLoaders adds, and the other tests compare the table with the files on
 * disk and with the bundleProgram calls in the sources.
 */
import { existsSync, readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { expect, test } from 'vitest'
import { loaders, withLoaders } from './changed.mjs'
import { listSources } from './sources.mjs'

test.each([
  ['renderer/ui/tokens.css', ['installation.ts', 'headless-window.ts']],
  [
    'runtime/turns/turn-runner.ts',
    ['installation.ts', 'runtime-client.ts', 'runtime-check.test.ts', 'program-folder.test.ts'],
  ],
  ['runtime/turns/turn-runner.test.ts', []],
  ['services/README.md', []],
])('a change of %s also touches the tests that use %j', (file, expected) => {
  // The order counts: the changed file comes first, then the loaders as the table lists them.
  expect(withLoaders([file]).map(path => basename(path))).toEqual([basename(file), ...expected])
})

test('no loader has moved away, which would silently leave its tests out', () => {
  expect(Object.keys(loaders).filter(file => !existsSync(file))).toEqual([])
})

test('a change of any program that a test bundles also touches that test', () => {
  const programs = listSources()
    .filter(file => !file.startsWith('tests/bench/'))
    .flatMap(file => [...readFileSync(file, 'utf8').matchAll(/bundleProgram\('([^']+)'/g)].map(([, entry]) => entry))
  // With no match at all, the next check would pass on an empty list.
  expect(programs.length).toBeGreaterThan(0)
  expect(programs.filter(entry => !withLoaders([entry]).includes('tests/support/machine/programs.ts'))).toEqual([])
})
