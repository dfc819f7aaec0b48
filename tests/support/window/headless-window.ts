import { type Browser, chromium, type Page } from 'playwright-core'
import { beforeAll, expect, onTestFinished } from 'vitest'
import { headlessChromium } from './driven-chromium.ts'
import type { FakeDesktop } from './fake-desktop.ts'
import { showWithFakeDesktop } from './fake-desktop-page.ts'

interface PageOptions {
  /** The build to show. */
  folder?: 'out/renderer' | 'out/gallery'
  platform?: string
  /** For a test that makes a view throw. */
  mayThrow?: boolean
}

/**
 * For a test file whose views need a real browser but no main process: returns the function that shows the built
 * page in headless Chromium, with the real bridge script leading to a fake desktop.
 */
export function headlessWindows({
  scrollBars = false,
} = {}): (fake: FakeDesktop, options?: PageOptions) => Promise<Page> {
  let browser: Browser
  beforeAll(async () => {
    const ignoreDefaultArgs = scrollBars ? ['--hide-scrollbars'] : []
    browser = await chromium.launch({ executablePath: headlessChromium(), ignoreDefaultArgs })
    return () => browser.close()
  })

  return async (fake, { folder, platform, mayThrow } = {}) => {
    const page = await browser.newPage({ viewport: { width: 1240, height: 820 }, reducedMotion: 'reduce' })
    page.setDefaultTimeout(15_000)
    const uncaught: Error[] = []
    page.on('pageerror', error => uncaught.push(error))
    onTestFinished(async () => {
      await page.close()
      if (!mayThrow) expect(uncaught).toEqual([])
    })

    onTestFinished(await showWithFakeDesktop(page, fake, { folder, platform }))
    return page
  }
}
