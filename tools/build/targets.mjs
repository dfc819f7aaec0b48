/*
 * Ties each product of the build to the inputs it is made from and the function that makes it. A
 * call hands the named targets to unlessDone, each with a stamp of its own under out/stamps, which
 * decides whether the build runs. Importing this module builds nothing.
 */
import { unlessDone } from '../setup/stamp.mjs'
import { ensureSigningKey, trustedKeysFile } from '../signing-key.mjs'
import { buildMain } from './application.mjs'
import { buildBrowserAutomation, lockFile } from './browser-automation.mjs'
import { bundleForNode } from './bundle.mjs'
import { buildCloudHost } from './cloud-host.mjs'
import { writeComponentNotices } from './licences.mjs'
import { mainProcess } from './main-process.mjs'
import { buildGallery, buildRenderer } from './renderer.mjs'
import { buildRuntime } from './runtime/folder.mjs'

/**
 * These count as inputs of each target, so a changed dependency or build tool makes all of them
 * stale.
 */
const everyTarget = ['package.json', 'package-lock.json', 'tools/build', trustedKeysFile]
const application = [...mainProcess, 'renderer']
const localQa = { environment: 'qa', origin: 'http://127.0.0.1:47820' }

const targets = {
  main: { inputs: mainProcess, build: () => buildMain('out/main') },
  enterprise: { inputs: mainProcess, build: () => buildMain('out/enterprise', { edition: 'enterprise' }) },
  qa: { inputs: mainProcess, build: () => buildMain('out/qa', { qa: localQa, serviceEnvironment: localQa }) },
  'cloud-host': { inputs: mainProcess, build: () => buildCloudHost('out/cloud-host') },
  renderer: { inputs: ['lib/pure', 'common', 'renderer'], build: buildRenderer },
  gallery: { inputs: ['lib/pure', 'common', 'renderer', 'tests/gallery'], build: buildGallery },
  runtime: { inputs: ['lib', 'common/runtime', 'runtime'], build: () => buildRuntime('resources/runtime') },
  automation: { inputs: [lockFile], build: () => buildBrowserAutomation('resources/playwright-mcp') },
  legal: {
    inputs: application,
    build: () => writeComponentNotices('resources/legal/components.json', application, ['@playwright/mcp']),
  },
  services: { inputs: ['services'], build: () => bundleForNode('services/main.ts', 'out/services') },
}

/** Builds the named targets, or all of them, unless their inputs are as they were the last time. */
export async function buildWhatChanged(names = Object.keys(targets)) {
  ensureSigningKey()
  // The targets run side by side, so none may rely on what another one writes in the same call. If
  // one fails, the call rejects while the others are still running.
  await Promise.all(
    names.map(name => {
      // A name that isn't in the table throws here, when targets named before it may have started.
      const { inputs, build } = targets[name]
      return unlessDone(`out/stamps/${name}`, [...everyTarget, ...inputs], build)
    }),
  )
}
