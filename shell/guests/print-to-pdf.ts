import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { unlessAborted } from '../../lib/waiting/unless-aborted.ts'
import { ChromiumProcess, type Command } from '../chromium/chromium-process.ts'
import type { Session } from '../chromium/session.ts'
import { resume, Targets } from '../chromium/targets.ts'

const printLimitMs = 60_000

/**
 * Chromium prints no guest to a file. So a second one without a window and without a network prints its archive.
 * Chromium runs libraries that it finds in its profile, so `place` must be as safe as the profile of the first.
 */
export async function printToPdf(archive: string, { program, args, env }: Command, place: string): Promise<Uint8Array> {
  const folder = await mkdtemp(join(place, 'print-'))
  const path = join(folder, 'page.mhtml')
  const flags = [
    '--headless',
    '--remote-debugging-pipe',
    '--no-first-run',
    `--user-data-dir=${join(folder, 'profile')}`,
    '--host-resolver-rules=MAP * ~NOTFOUND',
    ...args.filter(flag => flag === '--no-sandbox'),
  ]
  const printer = new ChromiumProcess({ program, args: flags, env })
  try {
    await writeFile(path, archive)
    return await unlessAborted(print(printer.session, pathToFileURL(path).href), AbortSignal.timeout(printLimitMs))
  } finally {
    await printer.end()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

async function print(browser: Session, url: string): Promise<Uint8Array> {
  const page = await new Targets(browser).openWindow('about:blank', {})
  resume(page)
  await page.send('Page.enable')
  const { errorText, loaderId } = await page.send('Page.navigate', { url })
  if (errorText) throw new Error(`The page could not be printed: ${errorText}`)
  // An archive runs no scripts, so it can't tell by itself. Enabling these events also tells the steps that have passed.
  await new Promise<void>(loaded => {
    page.events.on('Page.lifecycleEvent', step => step.name === 'load' && step.loaderId === loaderId && loaded())
    page.post('Page.setLifecycleEventsEnabled', { enabled: true })
  })
  const { data } = await page.send('Page.printToPDF', { printBackground: true })
  return Buffer.from(data, 'base64')
}
