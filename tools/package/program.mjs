import { cpSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildMain } from '../build/application.mjs'
import { quotedNodePath } from '../build/runtime/folder.mjs'
import { buildUpdateHelper } from '../build/update-helper.mjs'
import { applicationOptions } from '../launch/node-options.mjs'

const starter = `#!/bin/sh\nexec ${quotedNodePath} ${applicationOptions.join(' ')} "\${0%/*}/out/main/main.js" "$@"\n`

/** Fills one version's folder with all that it needs but Node and Chromium. Window and resources are taken as built. */
export async function assembleProgram(folder, variant = {}) {
  await buildMain(join(folder, 'out/main'), { ...variant, packaged: true })
  for (const source of ['out/renderer', 'resources', ...runningPackages()]) {
    cpSync(source, join(folder, source), {
      recursive: true,
      dereference: true,
      filter: path => !path.endsWith('/.bin'),
    })
  }
  await buildUpdateHelper(join(folder, 'resources/updater'))
  writeFileSync(join(folder, 'package.json'), '{ "type": "module" }\n')
  writeFileSync(join(folder, 'start'), starter, { mode: 0o755 })
}

export function setVersion(folder, version) {
  const path = join(folder, 'out/main/build-info.json')
  writeFileSync(path, `${JSON.stringify({ ...JSON.parse(readFileSync(path, 'utf8')), version }, null, 2)}\n`)
}

/** Such a version opens its window, finds its runtime missing, and doesn't report a healthy start. */
export function breakStart(folder) {
  rmSync(join(folder, 'resources/runtime'), { recursive: true })
}

/** The lock file also lists the optional packages of other systems. */
function runningPackages() {
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'))
  return Object.keys(packages).filter(path => path && !packages[path].dev && existsSync(path))
}
