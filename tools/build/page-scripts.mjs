import { build } from 'vite'
import { withoutTimings } from './without-timings.mjs'

const suffix = '?script'

/** `import text from './file.ts?script'` gives that file, bundled for a page, as a text. It defines `script`. */
export function pageScripts() {
  return {
    name: 'page-scripts',
    enforce: 'pre',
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
