/*
 * Checks which of three sources decides the data folder: the test variable, the command-line
 * switch or the application's name. Each row changes a shipped standard build and a plain launch
 * only in the fields it names.
 */
import { expect, test } from 'vitest'
import type { AppVariant } from './app-identity.ts'
import { type Launch, locateAppPaths } from './app-paths.ts'

const shipped: AppVariant = { edition: 'standard', packaged: true, qa: false, test: false, development: undefined }
const switched = { args: ['--user-data-dir=/chosen'] }
const testRun = { env: { VRD_TEST_USER_DATA: '/test' } }

// The first row sets both overrides, and a packaged standard build ignores them. In the third, the
// named development profile rules out `/test`, so the switch wins.
test.each<[Partial<AppVariant>, Partial<Launch>, string]>([
  [{}, { ...switched, ...testRun }, '/apps/Virelo Desktop'],
  [{ packaged: false }, testRun, '/test'],
  [{ packaged: false, development: 'local' }, { ...switched, ...testRun }, '/chosen'],
  [{ edition: 'enterprise' }, {}, '/apps/Virelo Desktop Enterprise'],
  [{ edition: 'enterprise' }, switched, '/chosen'],
  [{ qa: true }, {}, '/apps/Virelo Desktop QA'],
  [{ test: true }, {}, '/apps/Virelo Desktop'],
])('%j launched with %j keeps its data in %s', (variant, launch, userData) => {
  const plainLaunch = { codeFolder: '/app/out/main', appData: '/apps', args: [], env: {} }
  expect(locateAppPaths({ ...shipped, ...variant }, { ...plainLaunch, ...launch }).userData).toBe(userData)
})
