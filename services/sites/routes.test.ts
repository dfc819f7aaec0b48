/*
 * Starts the real services and asks for pages under several host names, to check which site
 * answers, how it escapes input and what the cookies change.
 */
import { once } from 'node:events'
import { get, type IncomingMessage } from 'node:http'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'

test('each name serves its own pages, and none of them the routes of the application', async () => {
  const services = await startServices()
  async function visit(host: string, path: string, cookie = '') {
    // Connects to the services' own address while the `host` header names the site, so no name has
    // to be resolved.
    const request = get(services.origin + path, { headers: { host, cookie }, agent: false })
    const [response] = (await once(request, 'response')) as [IncomingMessage]
    return `${response.statusCode} ${await text(response)}`
  }

  // The lookahead fails if the yeast article follows; `s` lets the dot cross lines.
  expect(await visit('journal.localhost:1', '/search?q=HYPOXIA')).toMatch(/^200.*低氧处理(?!.*酵母)/s)
  expect(await visit('archive.localhost', '/search?q=%3Cscript%3E')).toMatch(/&#60;script.*没有找到结果/s)
  expect(await visit('archive.localhost', '/datasets/VDA-1002/file')).toMatch(/^200 hours,glucose/)
  expect(await visit('journal.localhost', '/articles/yeast-growth')).toMatch(/登录后可以阅读全文.*Cookie 提示/s)
  // The encoded `<b>` must come back decoded and then escaped.
  expect(await visit('journal.localhost', '/articles/yeast-growth', 'consent=yes; reader=%3Cb%3E')).toMatch(
    /已登录：&#60;b.*讨论(?!.*Cookie 提示)/s,
  )
  expect(await visit('journal.localhost', '/developers')).toMatch(/^404/)
  expect(await visit('localhost', '/search')).toMatch(/^404/)
  expect(await visit('other.localhost', '/')).toMatch(/^421/)
})
