import { resolve } from 'node:path'
import { build } from 'vite'
import { unlessDone } from '../stamp.mjs'
import { artSources, drawArt } from './art.mjs'
import { sharedConfig } from './bundle.mjs'

const drawnArt = 'out/art'

/** Vite's settings for a page of the window, with the pictures ready beside it. */
export async function pageConfig(root, outDir) {
  await unlessDone('out/stamps/art', [artSources, 'tools/build/art.mjs'], () => drawArt(drawnArt))
  return {
    ...sharedConfig({}),
    root,
    publicDir: resolve(drawnArt),
    build: {
      outDir: resolve(outDir),
      emptyOutDir: true,
      target: 'chrome150',
      rolldownOptions: {
        // React packages mark their files "use client", which means nothing without a server.
        checks: { moduleLevelDirective: false },
        // Importing from an index.ts must not pull all that it offers into the first page's script.
        treeshake: {
          moduleSideEffects: id => id.includes('node_modules') || !/\.tsx?$/.test(id) || id.endsWith('/main.tsx'),
        },
      },
    },
  }
}

export async function buildRenderer() {
  return build(await pageConfig('renderer', 'out/renderer'))
}
