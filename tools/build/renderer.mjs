import { resolve } from 'node:path'
import { build } from 'vite'
import { unlessDone } from '../setup/stamp.mjs'
import { artSources, drawArt } from './art.mjs'
import { sharedConfig } from './bundle.mjs'
import { copyPdfData } from './pdf-data.mjs'

const drawnArt = 'out/art'
let drawing

/** Our other modules do nothing by being imported, so an index.ts brings along only what is taken from it. */
const hasSideEffects = id =>
  id.includes('node_modules') || !/\.tsx?$/.test(id) || /\/(main\.tsx|first-frame\.ts)$/.test(id)

/** The page is painted once its styles are there, and Vite would let them queue behind every script. */
const stylesFirst = {
  name: 'styles-first',
  transformIndexHtml: {
    order: 'post',
    handler(html) {
      const styles = / *<link rel="stylesheet".*\n/g
      // The gallery's server has none: there the scripts bring them.
      const found = html.match(styles)?.join('') ?? ''
      return html.replace(styles, '').replace(/ *<script/, script => found + script)
    },
  },
}

/** Vite's settings for a page of the window, with the pictures ready beside it. */
export async function pageConfig(root, outDir) {
  drawing ??= unlessDone('out/stamps/art', [artSources, 'tools/build/art.mjs'], () => drawArt(drawnArt))
  await drawing
  const shared = sharedConfig({})
  return {
    ...shared,
    plugins: [...shared.plugins, stylesFirst],
    root,
    publicDir: resolve(drawnArt),
    build: {
      outDir: resolve(outDir),
      emptyOutDir: true,
      target: 'chrome150',
      // The scripts come from the disk, and `npm run bench window` watches the size of the first page's.
      chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
      rolldownOptions: {
        // React packages mark their files "use client", which means nothing without a server.
        // Pages are loaded through their index.ts, so no chunk can be folded: no news for whoever starts the application.
        checks: { moduleLevelDirective: false, ineffectiveChunkOptimization: false },
        treeshake: { moduleSideEffects: hasSideEffects },
        output: {
          codeSplitting: {
            groups: [
              { name: 'catalogues', test: /i18n[\\/](zh-CN|en-US)/, priority: 1 },
              // The window's start waits for one script instead of forty.
              { name: 'first-page', tags: ['$initial'] },
            ],
          },
        },
      },
    },
  }
}

export async function buildRenderer() {
  const result = await build(await pageConfig('renderer', 'out/renderer'))
  await copyPdfData('out/renderer')
  return result
}

export async function buildGallery() {
  return build(await pageConfig('tests/gallery', 'out/gallery'))
}
