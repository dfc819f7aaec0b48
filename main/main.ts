// Chromium takes longest to start, so this file loads no more than it needs to start it.

import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { appDataFolder, type Shell, type ShellOptions, startShell } from '../shell/index.ts'
import { appDisplayName, builtVariant } from './core/app-identity.ts'
import { locateAppPaths } from './core/app-paths.ts'
import { guardConsolePipes } from './core/lifecycle/console-guard.ts'
import { requireWritableFolder } from './core/lifecycle/writable-folder.ts'
import { reportStartupFailure, reportUnhandledFailure } from './core/log.ts'
import { appHost, appScheme } from './core/window/app-address.ts'

// It runs for days, and V8 would let garbage pile up to several times what is in use.
setFlagsFromString('--heap-growing-percent=50')

guardConsolePipes(console, process.stdout, process.stderr)
process.on('unhandledRejection', reportUnhandledFailure)

const paths = locateAppPaths(builtVariant, {
  codeFolder: import.meta.dirname,
  appData: appDataFolder(),
  args: process.argv.slice(2),
  env: process.env,
})

const options: ShellOptions = {
  name: appDisplayName(builtVariant),
  scheme: appScheme,
  host: appHost,
  icon: join(paths.renderer, 'brand/app-icon.png'),
  backgroundColor: '#eff3f2',
  userDataFolder: paths.userData,
  chromium: process.env.VIRELO_CHROMIUM,
}

try {
  await requireWritableFolder(paths.userData)
  const shell = await startShell(options)
  if (shell) await loadDesktop(shell)
  else console.info('Virelo Desktop is running already, and was asked to show its window.')
} catch (error) {
  reportStartupFailure(error)
  const { endRefusedStart } = await import('./startup/refused-start.ts')
  void endRefusedStart(options, error)
}

async function loadDesktop(shell: Shell): Promise<void> {
  // A signal that comes meanwhile ends the shell, and services that started then would never be stopped.
  let isEnding = false
  shell.power.on('shutdown', () => {
    isEnding = true
  })
  const { runDesktop } = await import('./startup/run-desktop.ts')
  if (!isEnding) void runDesktop(shell, paths)
}
