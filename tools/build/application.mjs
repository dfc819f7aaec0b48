import { spawnSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readTrustedKeys } from '../signing-key.mjs'
import { bundleForNode, bundleForPage } from './bundle.mjs'

/** The main process with what must lie beside it: the workers, the bridge scripts and `build-info.json`. */
export async function buildMain(outDir, variant = {}) {
  // Loading its many small files would hold up the main process when the first update feed arrives.
  const ssr = { noExternal: ['yaml'] }
  await bundleForNode('main/main.ts', outDir, { variant: { trustedUpdateKeys: readTrustedKeys(), ...variant }, ssr })
  for (const entry of ['workers/sort-folder.ts', 'workers/sequence-preview-worker.ts', 'workers/pixi-unpack.ts'])
    await bundleForNode(entry, join(outDir, 'workers'), { emptyOutDir: false })
  for (const entry of ['bridge/window.ts', 'bridge/guest.ts']) await bundleForPage(entry, join(outDir, 'bridge'))
  writeFileSync(join(outDir, 'build-info.json'), `${JSON.stringify(buildInfo(variant), null, 2)}\n`)
}

export function buildInfo({ edition } = {}) {
  const { version } = JSON.parse(readFileSync('package.json', 'utf8'))
  const sourceCommit = spawnSync('git', ['rev-parse', 'HEAD'], { encoding: 'utf8' }).stdout?.trim() || 'unknown'
  return {
    version,
    buildId: `${sourceCommit.slice(0, 12)}-${process.platform}-${process.arch}`,
    sourceCommit,
    channel: 'beta',
    releaseEligible: false,
    libraryAvailable: edition !== 'enterprise',
  }
}
