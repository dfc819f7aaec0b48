/*
 * Drives the web tools through `startWebSearch` against a test service, with a signed-in account
 * and settings that a test can change while a request is on its way. Injected faults, held answers
 * and the service's record of requests show how often it was reached and what became of each
 * reply. The argument rules are tested directly on `validateWebToolArgs`, without a service.
 */
import { expect, test } from 'vitest'
import { type AppSettingsResult, defaultAppSettings } from '../../../../common/settings/index.ts'
import { faults, startServices } from '../../../../tests/support/services.ts'
import { anAccount } from '../../../account/account.fixture.ts'
import { startWebSearch } from './start.ts'
import { validateWebToolArgs } from './web-arguments.ts'

/**
 * The route as the service sees it: `WebSearchTools` names the path without the leading `/api`.
 */
const searchRoute = 'POST /api/model/v1/tools/search'

async function aSignedInSearcher() {
  const services = await startServices({ samples: ['web'] })
  const { account, businessRequests, signInDesk } = anAccount({
    service: { environment: 'develop', origin: services.origin },
    network: { fetch },
  })
  await signInDesk.login({ phone: services.trial.phone, password: services.trial.password })
  const settings = { ...defaultAppSettings(), webSearchEnabled: true }
  // Copies the settings at each read, so a test's change to `settings` shows at the next read but
  // not in a result already handed out.
  const read = async (): Promise<AppSettingsResult> => ({ accountRevision: 1, settings: { ...settings } })
  const { webSearchAdapter } = startWebSearch({ account, businessRequests, appSettings: { read } })
  // `check` never throws, so in these tests the turn can't go stale.
  const context = { owner: account.accountKey(), threadId: 'thread', turnId: 'turn', check: () => {} }
  // The request key is hashed from the ids and not from the arguments. Calls that keep the default
  // `callId` therefore share one key, and a test that wants separate calls must pass its own.
  const execute = async (tool: string, args: object, callId = 'call') =>
    webSearchAdapter?.execute(tool, args, { ...context, callId })
  return {
    services,
    settings,
    execute,
    search: () => execute('vrd_web_search', { query: '怎样标准化计数 site:example.org', count: 1 }),
  }
}

test('a source that was found can be read, and no other page', async () => {
  const { search, execute } = await aSignedInSearcher()
  const url = 'https://methods.virelo.example/rna-seq-normalization'

  expect(await search()).toMatchObject({ sources: [{ url, title: expect.stringContaining('演示资料') }] })
  expect(await execute('vrd_web_fetch', { url }, 'second')).toMatchObject({ content: expect.stringContaining('TPM') })
  await expect(execute('vrd_web_fetch', { url: 'https://example.org/' }, 'third')).rejects.toThrow('未能读取此网页')
})

test('a call that is repeated after a lost answer searches once', async () => {
  const { services, search } = await aSignedInSearcher()
  services.faults.next(searchRoute, faults.loseAnswer())
  // The first search fails on this side although the service carried it out. The second has the
  // same key, so the service counts one search.
  await expect(search()).rejects.toThrow()
  await search()
  expect(services.effects('web.searched')).toHaveLength(1)
})

test('switching web search off voids the answer on its way, and nothing more is sent', async () => {
  const { services, settings, search } = await aSignedInSearcher()
  const held = services.hold(searchRoute)
  const result = search()
  // Once the request has arrived, the first look at the setting is already past. The rejection
  // thus comes from the second look, after the answer.
  await held.arrived
  settings.webSearchEnabled = false
  held.release()

  await expect(result).rejects.toMatchObject({ code: 'WEB_SEARCH_DISABLED' })
  // This search stops at the first look at the setting, which is why the service still counts one
  // request.
  await expect(search()).rejects.toMatchObject({ code: 'WEB_SEARCH_DISABLED' })
  expect(services.requests(searchRoute)).toHaveLength(1)
})

test('a model that does not offer web search gets no sources', async () => {
  const { services, search } = await aSignedInSearcher()
  services.model.capabilities = {}
  await expect(search()).rejects.toMatchObject({ code: 'WEB_SEARCH_DISABLED' })
})

// The first code sits inside `detail`, the second at the top level. `constructor` is a property
// name that plain objects inherit, and it must not pass for a known error code. The last body has
// its sources, but exceeds 60,000 characters once the JSON around the text is counted.
test.each([
  [429, { detail: { code: 'WEB_SEARCH_RATE_LIMITED' } }, '搜索服务繁忙'],
  [500, { code: 'constructor' }, '联网搜索暂不可用'],
  [200, { request_id: 'r' }, '搜索响应无效'],
  [200, { request_id: 'r', sources: ['x'.repeat(60_000)] }, '搜索响应无效'],
])('a reply with status %i (%#) is a failure', async (status, body, message) => {
  const { services, search } = await aSignedInSearcher()
  services.faults.next(searchRoute, faults.answerWith(status, body))
  await expect(search()).rejects.toThrow(message)
})

// 129 characters and a count of 6 are each one over the limit.
test.each([
  ['vrd_web_search', { query: ' ' }],
  ['vrd_web_search', { query: '🧬'.repeat(129) }],
  ['vrd_web_search', { query: 'TPM', count: 6 }],
  ['vrd_web_search', { query: 'TPM', thread_id: 'other' }],
  ['vrd_web_fetch', { url: 'file:///etc/passwd' }],
  ['vrd_web_fetch', { url: 'https://anna@example.org/' }],
  ['vrd_web_fetch', { url: 'https://example.org\\@other.example/' }],
])('%s refuses arguments (%#)', (tool, args) => {
  expect(() => validateWebToolArgs(tool, args)).toThrow('搜索词或网页地址无效。')
})

test('a query is measured in characters, and asks for five sources unless told otherwise', () => {
  // These 128 characters have a `length` of 256, so a check by `length` would refuse them.
  const query = '🧬'.repeat(128)
  expect(validateWebToolArgs('vrd_web_search', { query })).toEqual({ query, count: 5 })
})
