import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { type PushChannel, pushes } from '../../../common/bridge/index.ts'
import type { PageLink } from '../../../lib/pure/wire/page-link.ts'
import type { FakeDesktop } from './fake-desktop.ts'

// Nothing listens there: the name only makes the page a secure context.
const origin = 'http://window.localhost'

/** Shows a build with the real bridge script, which leads to the fake. Returns the function that ends its pushes. */
export async function showWithFakeDesktop(
  page: Page,
  fake: FakeDesktop,
  { folder = 'out/renderer', platform = 'linux' } = {},
): Promise<() => void> {
  await page.route(`${origin}/**`, route => {
    const path = join(folder, new URL(route.request().url()).pathname)
    return route.fulfill(existsSync(path) ? { path } : { status: 404 })
  })
  const disconnect = await connect(page, fake, platform)
  await page.goto(`${origin}/index.html`)
  return disconnect
}

async function connect(page: Page, { link }: FakeDesktop, platform: string): Promise<() => void> {
  await page.exposeFunction('fakeInvoke', link.invoke)
  await page.exposeFunction('fakeSend', link.send)
  const bridge = readFileSync('out/main/bridge/window.js', 'utf8')
  await page.addInitScript(`(pageLink => {${bridge}\n})((${linkInPage})(${JSON.stringify(platform)}))`)

  const ends = (Object.keys(pushes) as PushChannel[]).map(channel => {
    const deliver = (push: { channel: string; values: unknown[] }) =>
      dispatchEvent(new CustomEvent(`fake:${push.channel}`, { detail: push.values }))
    return link.on(channel, (...values) => void page.evaluate(deliver, { channel, values }))
  })
  return () => {
    for (const end of ends) end()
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
