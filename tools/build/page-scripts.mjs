import { build } from 'vite'
import { withoutTimings } from './without-timings.mjs'

const suffix = '?script'

/** `import text from './file.ts?script'` gives that file, bundled for a page, as a text. It defines `script`. */
export function pageScripts() {
  return {
    name: 'page-scripts',
    enforce: 'pre',
    // The test runner keeps transformed files by their own content, and such a text also depends on what the file imports.
    configureVitest: ({ experimental_defineCacheKeyGenerator: defineCacheKey }) =>
      defineCacheKey(({ id }) => (id.endsWith(suffix) ? false : undefined)),
    async load(id) {
      if (!id.endsWith(suffix)) return null
      const entry = id.slice(0, -suffix.length)
      const [{ output }] = await build({
        configFile: false,
        logLevel: 'warn',
        publicDir: false,
        plugins: [withoutTimings],
        build: { lib: { entry, name: 'script', formats: ['iife'] }, write: false, target: 'chrome150' },
      })
      return `export default ${JSON.stringify(output[0].code)}`
    },
  }
}
