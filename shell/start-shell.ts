import { join } from 'node:path'
import { Chromium } from './chromium/chromium.ts'
import { findChromium } from './chromium/find-chromium.ts'
import { launchFlags } from './chromium/flags.ts'
import { openProfile } from './chromium/profile.ts'
import type { Shell, ShellOptions } from './interface/shell.ts'
import { type Host, thisProcess } from './life/host.ts'
import { InstanceLock } from './life/instance-lock.ts'
import { Addresses } from './pages/addresses.ts'
import { serveOwnPages } from './pages/own-pages.ts'
import { PageServer } from './pages/page-server.ts'
import { thisSystem } from './systems/this-system.ts'

/**
 * Resolves as soon as Chromium is on its way, so that the application starts up beside it. Returns nothing when another
 * process runs on the same user-data folder; that one hears `second-instance`.
 */
export async function startShell(options: ShellOptions, host: Host = thisProcess): Promise<Shell | undefined> {
  const system = thisSystem(host.env)
  const lock = await InstanceLock.take(options.userDataFolder, system)
  if (!lock) return undefined

  const profile = await openProfile(join(options.userDataFolder, 'chromium'))
  const addresses = new Addresses(options, profile.secret)
  const server = new PageServer(addresses)
  serveOwnPages(server, options)
  const [port, extras] = await Promise.all([server.listen(), system.prepareChromium?.(profile.folder)])

  const sandbox = process.getuid?.() !== 0
  if (!sandbox) console.warn("Started as root, so Chromium's sandbox is switched off.")
  const flags = launchFlags({ profileFolder: profile.folder, resolverRule: addresses.resolverRule(port), sandbox })
  const command = () => ({
    program: findChromium(options.chromium ? [options.chromium] : system.chromiumPlaces, host.env.PATH),
    args: [...flags, ...(extras?.flags ?? [])],
    env: { ...host.env, ...extras?.env },
  })
  const chromium = new Chromium(command, addresses)
  const ready = chromium.browser()
  // `whenReady` and the window's `load` tell of a failure.
  ready.catch(() => {})

  // Everything else is loaded while Chromium starts.
  const { assembleShell } = await import('./assemble-shell.ts')
  return assembleShell({ options, host, system, lock, profile, addresses, server, chromium, ready })
}
