// npm run update-example [-- --broken]: installs the present version, releases a newer one, and starts the older.

import { spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { importTypeScript } from './import-typescript.mjs'
import { lacksDisplay, startLaunchEnvironment } from './launch/launch-environment.mjs'
import { unpackInstallation } from './package/archive.mjs'
import { openLocalReleases } from './package/local-releases.mjs'
import { makePackage, presentVersion } from './package/make-package.mjs'
import { fail } from './run.mjs'
import { prepare } from './setup/prepare.mjs'

const folder = resolve('.local/update-example')
const broken = process.argv.includes('--broken')
/**
 * The first dot, number and dot, with whatever follows them, become the next minor version: 1.4.2
 * gives 1.5.0, and a suffix such as -beta.1 goes too.
 */
const newVersion = presentVersion.replace(/\.(\d+)\..*/, (_, minor) => `.${Number(minor) + 1}.0`)

await prepare({ targets: ['services', 'cloud-host'], virtualDesktop: lacksDisplay })
const { processesNaming } = await importTypeScript('tests/support/machine/processes.ts')
// The application that this tool starts is not the one that ends it: the helper and the next version come between.
const findProcesses = () => processesNaming(folder)
// This has to come before the folder is emptied, or a running example would lose its files.
if ((await findProcesses()).length > 0) fail('The example is running already.')

console.log(`Packing ${presentVersion} and ${newVersion}…`)
rmSync(folder, { recursive: true, force: true })
const installation = await unpackInstallation(await makePackage(presentVersion), folder)
const archive = await makePackage(newVersion, { broken })

const { env, close } = await startLaunchEnvironment()
const releases = await openLocalReleases()
await releases.publish({ version: newVersion, channel: 'stable', archive })
// The folder's own data directory comes after the spread and so wins over env; the next run
// deletes it with the installation.
spawn(join(installation, 'virelo-desktop'), { env: { ...env, XDG_CONFIG_HOME: join(folder, 'data') }, stdio: 'ignore' })
console.log(`\n${presentVersion} is installed in ${installation}, and finds ${newVersion} in a few seconds.`)
if (broken) console.log('That one fails at its start, so the old one comes back.')
console.log('To end the example, press Ctrl+Q in the window, or Ctrl+C here.')

async function endProcesses() {
  for (const running of await findProcesses()) running.kill('SIGTERM')
}
// With a handler in place, Node no longer exits on these signals. The tool only asks the example
// to end, and the loop below then reaches the cleanup.
process.on('SIGINT', endProcesses).on('SIGTERM', endProcesses)
// Sleeping comes first, which gives the spawned application a second to show up before the first
// look. The releases stay open until no process names the folder.
do await sleep(1000)
while ((await findProcesses()).length > 0)

releases.withdraw('stable')
await close()
