// The driver passes the browser's pages by. They are read over connections of their own, and get their input through
// the window, as a person's would.

import { execFile } from 'node:child_process'
import { on, once } from 'node:events'
import { mkdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { Locator } from 'playwright-core'
import { vi } from 'vitest'
import { WebSocket } from 'ws'
import { type Site, siteOrigin } from '../../../services/sites/site.ts'
import type { Size } from '../../../shell/index.ts'
import { xdotool } from '../machine/virtual-desktop.ts'
import { type Journey, narrowWindow, picturePath } from './journey.ts'

const patience = { timeout: 20_000, interval: 50 }

interface Target {
  type: string
  url: string
  webSocketDebuggerUrl: string
}

export const addressOn = ({ services }: Journey, site: Site, path = '/') => siteOrigin(site, services.origin) + path

const activeTab = ({ page }: Journey) => page.getByRole('tab', { selected: true })

/** The page in the tab that is shown, which is found by the address that the tab names. */
export class ShownPage {
  constructor(private readonly journey: Journey) {}

  /** Types it into the address bar. */
  async go(address: string): Promise<void> {
    const field = this.journey.control('textbox', '网页地址')
    await activeTab(this.journey).waitFor()
    await field.fill(address)
    await field.press('Enter')
  }

  async evaluate(expression: string): Promise<unknown> {
    const { result } = (await this.send('Runtime.evaluate', { expression, returnByValue: true })) as {
      result: { value: unknown }
    }
    return result.value
  }

  async send(method: string, params = {}): Promise<unknown> {
    const socket = new WebSocket((await vi.waitUntil(() => this.findTarget(), patience)).webSocketDebuggerUrl)
    try {
      await once(socket, 'open')
      socket.send(JSON.stringify({ id: 1, method, params }))
      for await (const [data] of on(socket, 'message', { close: ['close'] })) {
        const { id, result, error } = JSON.parse(String(data))
        if (error) throw new Error(`${method}: ${error.message}`)
        if (id === 1) return result
      }
      return undefined
    } finally {
      socket.terminate()
    }
  }

  untilText(text: string): Promise<unknown> {
    return this.until(`document.body?.innerText.includes(${JSON.stringify(text)})`)
  }

  /** A page that is being replaced may fail to answer. */
  until(expression: string): Promise<unknown> {
    return vi.waitUntil(() => this.evaluate(expression).catch(() => false), patience)
  }

  /** The link, button or label whose text begins so. */
  async click(text: string, button: 'left' | 'right' = 'left'): Promise<void> {
    const { page } = this.journey
    const control = `[...document.querySelectorAll('a, button, label')].find(one => one.innerText.startsWith(${JSON.stringify(text)}))`
    const findPoint = `(control => {
      control.scrollIntoView({ block: 'nearest' })
      const { x, y, height } = control.getClientRects()[0]
      return { x: (x + 5) * devicePixelRatio, y: (y + height / 2) * devicePixelRatio }
    })(${control})`
    // Chromium learns a moment after drawing where a page lies, and until then the pointer misses it.
    await vi.waitUntil(async () => {
      const { x, y } = (await this.until(findPoint)) as { x: number; y: number }
      const surface = await page.locator('.vrd-research-surface').boundingBox()
      await page.mouse.move((surface?.x ?? 0) + x, (surface?.y ?? 0) + y)
      return this.evaluate(`${control}?.matches(':hover')`)
    }, patience)
    await page.mouse.down({ button })
    await page.mouse.up({ button })
  }

  private async findTarget(): Promise<Target | undefined> {
    const url = (await activeTab(this.journey).getAttribute('title'))?.split('\n').at(-1)
    const [port] = (
      await readFile(join(this.journey.installation.userData, 'chromium/DevToolsActivePort'), 'utf8')
    ).split('\n')
    const targets = (await (await fetch(`http://127.0.0.1:${port}/json/list`)).json()) as Target[]
    return targets.find(target => target.type === 'webview' && target.url === url)
  }
}

/** On the real keyboard, whose shortcuts Chromium would take for its own: `ctrl+w`. */
export async function pressKeys({ installation }: Journey, keys: string): Promise<void> {
  await xdotool(installation.desktop, 'key', keys)
}

/**
 * For a control of the window's own that appears beside or over a web page. Chromium learns a moment after drawing where
 * such a page lies, and until then the page gets the click.
 */
export async function clickBesidePage(control: Locator): Promise<void> {
  await vi.waitUntil(async () => {
    await control.hover()
    return control.evaluate(element => element.matches(':hover'))
  }, patience)
  await control.click()
}

/** As a person does with its rim. Returns the size that it had. */
export async function resizeWindow({ page, installation }: Journey, size: Size): Promise<Size> {
  const { pageWidth, ...before } = await page.evaluate(() => ({
    width: outerWidth,
    height: outerHeight,
    pageWidth: innerWidth,
  }))
  await xdotool(installation.desktop, 'getactivewindow', 'windowsize', size.width, size.height)
  // The page is laid out anew a moment after its window, and until then a click goes to the old places.
  await page.waitForFunction(width => innerWidth !== width, pageWidth)
  return before
}

/**
 * In place of `journey.picture` while a web page is shown. The driver's pictures emulate a size, which the web page
 * takes for its own and may keep. So these are of the real screen, with the window really made small.
 */
export async function screenPicture(journey: Journey, name: string): Promise<void> {
  const path = picturePath(name)
  async function take(file: string): Promise<void> {
    // Nothing tells when a page of another process has been drawn.
    await sleep(300)
    await promisify(execFile)('import', ['-window', 'root', '-trim', file], journey.installation.desktop)
  }
  await mkdir(dirname(path), { recursive: true })
  await take(`${path}.png`)
  const usualSize = await resizeWindow(journey, narrowWindow)
  await take(`${path}-narrow.png`)
  await resizeWindow(journey, usualSize)
}
