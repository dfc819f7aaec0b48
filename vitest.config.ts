import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'
import { pageScripts } from './tools/build/page-scripts.mjs'

const browserTests = '**/*.browser.test.ts'

// These install the real Python, R and LibreOffice, which takes minutes.
const longJourneys = process.env.VIRELO_TOUR ? ['tests/journeys/**/*.tour.ts'] : []

// Each of these files runs a Chromium, most on a display of their own: they come after the plain tests, a few at a time.
const inBrowser = {
  maxWorkers: 5,
  // Loading the services and the driver costs more than many of these files themselves, so a worker does it once.
  isolate: false,
  sequence: { groupOrder: 1 },
  // A click can miss a row that is still moving. CI tries once more, and tools/test.mjs names each test that needed it.
  retry: process.env.CI ? 1 : 0,
}

/** On a fresh clone vitest starts with the largest files, but the journeys and trials here are short to read and long to run. */
class LongFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => moduleId.startsWith(`${import.meta.dirname}/tests/`)
    const sorted = await super.sort(files)
    return [...sorted.filter(isLong), ...sorted.filter(file => !isLong(file))]
  }
}

export default defineConfig({
  cacheDir: 'out/cache',
  plugins: [pageScripts()],
  define: { BUILD_VARIANT: '{}' },
  test: {
    // The limits are for tests that are going to fail: no test may depend on how fast the machine is.
    expect: { poll: { timeout: 20_000 } },
    hookTimeout: 60_000,
    setupFiles: ['tests/support/runner/listener-failures.setup.ts', 'tests/support/runner/leaks.setup.ts'],
    silent: 'passed-only',
    sequence: { sequencer: LongFirst },
    exclude: ['node_modules', 'out'],
    testTimeout: 240_000,
    // The three projects share most files, and so do two runs.
    experimental: { fsModuleCache: true, fsModuleCachePath: 'out/cache/modules' },
    projects: [
      {
        extends: true,
        test: { name: 'unit', include: ['**/*.test.{ts,tsx}'], exclude: [browserTests, 'tests/journeys'] },
      },
      { extends: true, test: { name: 'browser', include: [browserTests], exclude: ['tests/whole'], ...inBrowser } },
      {
        extends: true,
        test: {
          name: 'journeys',
          include: ['tests/{journeys,whole}/**/*.test.ts', ...longJourneys],
          globalSetup: 'tests/support/journeys/prepared-profile.setup.ts',
          testTimeout: 300_000,
          ...inBrowser,
        },
      },
    ],
  },
})
