import { basename, join } from 'node:path'
import { build } from 'vite'
import { latinScripts } from './latin-scripts.mjs'
import { pageScripts } from './page-scripts.mjs'
import { withoutTimings } from './without-timings.mjs'

export const sharedConfig = variant => ({
  configFile: false,
  logLevel: 'warn',
  plugins: [pageScripts(), withoutTimings, latinScripts],
  cacheDir: join(process.cwd(), 'out/cache'),
  define: { BUILD_VARIANT: JSON.stringify(variant) },
})

/** Bundles a program for Node and returns its path. Packages stay outside, unless `ssr` says otherwise. */
export async function bundleForNode(entry, outDir, { variant = {}, ssr = {}, emptyOutDir = true } = {}) {
  await build({
    ...sharedConfig(variant),
    publicDir: false,
    ssr,
    build: {
      ssr: entry,
      outDir,
      emptyOutDir,
      target: 'node20',
      sourcemap: true,
    },
  })
  return join(process.cwd(), outDir, `${basename(entry, '.ts')}.js`)
}

/** Bundles a script that the shell lays into pages. */
export async function bundleForPage(entry, outDir) {
  const fileName = () => `${basename(entry, '.ts')}.js`
  await build({
    ...sharedConfig({}),
    publicDir: false,
    build: {
      lib: { entry, name: 'script', formats: ['iife'], fileName },
      outDir,
      emptyOutDir: false,
      target: 'chrome150',
    },
  })
}
