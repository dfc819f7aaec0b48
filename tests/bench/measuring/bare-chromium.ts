/*
 * Provides a baseline for the application's window: a tiny local site, and the installation's own
 * Chromium showing it in a window without the application. The caller starts the site first,
 * passes its address to the launch, and has to close both.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { ApplicationProcess, Installation } from '../../support/installation.ts'

/** A page with one line, to hold the application's window against. */
export async function servePlainPage(): Promise<{ url: string; close(): void }> {
  const site = createServer((_, response) => response.setHeader('content-type', 'text/html').end('<h1>Bare</h1>'))
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(site.listen(0, '127.0.0.1'), 'listening')
  return { url: `http://127.0.0.1:${(site.address() as AddressInfo).port}/`, close: () => site.close() }
}

/** Shows the page in a window of the installation's Chromium, without the application. */
export function launchBare({ chromium, userData, desktop }: Installation, url: string): ApplicationProcess {
  const quiet = ['--no-first-run', '--disable-background-networking', '--disable-component-update', '--disable-sync']
  // Chromium refuses to run as root with its sandbox. `getuid` doesn't exist on Windows.
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const args = [`--app=${url}`, `--user-data-dir=${join(userData, 'chromium')}`, '--window-size=1240,820']
  const child = spawn(chromium, [...args, ...quiet, ...sandbox], { env: desktop.env, stdio: 'ignore' })
  return { child, exited: once(child, 'exit').then(([code]) => code) }
}
