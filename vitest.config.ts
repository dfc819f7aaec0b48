import { defineConfig } from 'vitest/config'
import { pageScripts } from './tools/build/page-scripts.mjs'

export default defineConfig({
  cacheDir: 'out/cache',
  plugins: [pageScripts()],
  define: { BUILD_VARIANT: '{}' },
  test: {
    // The limits are for tests that are going to fail: no test may depend on how fast the machine is.
    expect: { poll: { timeout: 20_000 } },
    hookTimeout: 60_000,
    silent: 'passed-only',
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['**/*.test.{ts,tsx}'],
          exclude: ['node_modules', 'out', 'tests/journeys'],
          testTimeout: 60_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'journeys',
          include: ['tests/journeys/**/*.test.ts'],
          testTimeout: 120_000,
          // Each journey is a browser, a display and two servers: they run after the unit tests, a few at a time.
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
