import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { beforeAll, expect, onTestFinished } from 'vitest'
import { type PushChannel, pushes } from '../../common/bridge/index.ts'
import type { PageLink } from '../../lib/pure/page-link.ts'
import { installedChromium } from './driven-chromium.ts'
import type { FakeDesktop } from './fake-desktop.ts'

// Nothing listens there: the name only makes the page a secure context.
const origin = 'http://window.localhost'

interface PageOptions {
  /** The build to show. */
  folder?: 'out/renderer' | 'out/gallery'
  platform?: string
  /** For a test that makes a view throw. */
  mayThrow?: boolean
}

/**
 * For a test file whose views need a real browser but no main process: answers the function that shows the built
 * page in headless Chromium, with the real bridge script leading to a fake desktop.
 */
export function headlessWindows(): (fake: FakeDesktop, options?: PageOptions) => Promise<Page> {
  let browser: Browser
  beforeAll(async () => {
    browser = await chromium.launch({ executablePath: installedChromium() })
    return () => browser.close()
  })

  return async (fake, { folder = 'out/renderer', platform = 'linux', mayThrow } = {}) => {
    const page = await browser.newPage({ viewport: { width: 1240, height: 820 }, reducedMotion: 'reduce' })
    page.setDefaultTimeout(15_000)
    const uncaught: Error[] = []
    page.on('pageerror', error => uncaught.push(error))
    onTestFinished(async () => {
      await page.close()
      if (!mayThrow) expect(uncaught).toEqual([])
    })

    await page.route(`${origin}/**`, route => {
      const path = join(folder, new URL(route.request().url()).pathname)
      return route.fulfill(existsSync(path) ? { path } : { status: 404 })
    })
    await connect(page, fake, platform)
    await page.goto(`${origin}/index.html`)
    return page
  }
}

async function connect(page: Page, { link }: FakeDesktop, platform: string): Promise<void> {
  await page.exposeFunction('fakeInvoke', link.invoke)
  await page.exposeFunction('fakeSend', link.send)
  const bridge = readFileSync('out/main/bridge/window.js', 'utf8')
  await page.addInitScript(`(pageLink => {${bridge}\n})((${linkInPage})(${JSON.stringify(platform)}))`)

  for (const channel of Object.keys(pushes) as PushChannel[]) {
    const deliver = (push: { channel: string; values: unknown[] }) =>
      dispatchEvent(new CustomEvent(`fake:${push.channel}`, { detail: push.values }))
    onTestFinished(link.on(channel, (...values) => void page.evaluate(deliver, { channel, values })))
  }
}

/** Runs in the page, so it can use nothing of this file. */
function linkInPage(platform: string): PageLink {
  return {
    platform,
    invoke: (channel, payload) => Reflect.get(window, 'fakeInvoke')(channel, payload),
    send: (channel, ...values) => Reflect.get(window, 'fakeSend')(channel, ...values),
    pathsOf: async files => files.map(() => ''),
    on(channel, listener) {
      const hear = (event: Event) => listener(...(event as CustomEvent).detail)
      addEventListener(`fake:${channel}`, hear)
      return () => removeEventListener(`fake:${channel}`, hear)
    },
  }
}
