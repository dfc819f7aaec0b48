// The product opens no debugging port. Tests give it a Chromium that does, and drive its windows from there.

import { once } from 'node:events'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type BrowserContext, chromium } from 'playwright-core'
import { WebSocket } from 'ws'
import { findChromium } from '../../../shell/chromium/find-chromium.ts'
import { thisSystem } from '../../../shell/systems/this-system.ts'
import { DriverTransport } from './driver-transport.ts'

export function installedChromium(): string {
  return process.env.VIRELO_CHROMIUM ?? findChromium(thisSystem({}).chromiumPlaces, process.env.PATH)
}

/** For pages without a window of ours. Debian packs one apart that draws no window at all, which halves their cost. */
export function headlessChromium(): string {
  return findChromium(['chromium-headless-shell', installedChromium()], process.env.PATH)
}

/** Writes a script to run in Chromium's place, and returns its path. Each run leaves its process id in `<path>.pid`. */
export async function writeChromiumWithPort(folder: string): Promise<string> {
  const path = join(folder, 'chromium-with-port')
  // Without a graphics card, only the second gives WebGL. The third plays a computer with little memory, as far as the
  // product lets it.
  const flags = ['--remote-debugging-port=0', '--enable-unsafe-swiftshader', '--renderer-process-limit=1']
  // A test's click can miss what still moves. The benches measure the product as it is.
  if (process.env.VITEST) flags.push('--force-prefers-reduced-motion')
  const script = `#!/bin/sh\necho $$ > "$0.pid"\nexec "${installedChromium()}" ${flags.join(' ')} "$@"\n`
  await writeFile(path, script, { mode: 0o700 })
  return path
}

/**
 * The main window and each dialog are pages of the answer. Fails while that Chromium isn't up. While the network is
 * watched, Chromium repeats every byte of a bridge call to the driver, which a large attachment chokes.
 */
export async function attachToChromium(userDataFolder: string, { watchNetwork = true } = {}): Promise<BrowserContext> {
  const [port, path] = (await readFile(join(userDataFolder, 'chromium/DevToolsActivePort'), 'utf8')).split('\n')
  const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`, { perMessageDeflate: false })
  await once(socket, 'open')
  const transport = new DriverTransport(socket, watchNetwork)
  // Its defaults would take over downloads and make every window believe that it has the focus.
  const [context] = (await chromium.connectOverCDP(transport, { noDefaults: true })).contexts()
  if (!context) throw new Error('Chromium shows no profile')
  // Without a listener, Playwright answers the page's dialogs, which are the shell's to answer.
  context.on('dialog', () => {})
  return context
}

/** For a click or key that closes its own window, which may be gone before the driver has seen the input end. */
export function rethrowUnlessClosed(error: unknown): void {
  if (!String(error).includes('has been closed')) throw error
}
