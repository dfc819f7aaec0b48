/*
 * Runs whole connections against a scripted runtime and counts the clients it has launched, which
 * shows whether a runtime was shared, kept or replaced. The cases cover concurrent starts, a start
 * that is abandoned, lost browsers, keys in the launch configuration, and changes of settings or
 * model between turns.
 */
import { expect, test, vi } from 'vitest'
import { aConnection, aMessage, aRunningTurn } from '../scripted-connection.fixture.ts'

test('callers that connect at once share one runtime', async () => {
  const { connection, runtime } = await aConnection()
  // All three begin before any has finished; one after another they would prove nothing about a
  // shared start.
  await Promise.all([connection.connect(), connection.connect(), connection.history()])
  expect(runtime.clients).toHaveLength(1)
})

test('a start that finds another account at the last moment gives back all that it held', async () => {
  const release = vi.fn()
  const close = vi.fn(async () => {})
  const { connection, runtime, world } = await aConnection({
    scienceAcquire: async () => ({ env: {}, instructions: '', release }),
    playwrightFactory: async () => {
      // The account changes while the browser is being made, so the start already holds resources
      // when it finds out.
      world.accountKey = 'bob'
      return { config: 'browser=true', valid: () => true, close } as never
    },
  })
  await expect(connection.connect()).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
  // Exactly once each: a missing call would leak the resource, and a second would give it back
  // twice.
  expect(release.mock.calls.length).toBe(1)
  expect(close.mock.calls.length).toBe(1)
  expect(runtime.clients.length).toBe(0)
})

test('a browser that has closed is replaced for the next turn, and not under a running one', async () => {
  // Kept so that the test can declare them closed later.
  const browsers: { valid(): boolean }[] = []
  const { connection, runtime } = await aConnection({
    playwrightFactory: async () => {
      const browser = { config: 'browser=true', valid: () => true, close: async () => {} }
      browsers.push(browser)
      return browser as never
    },
  })
  const { threadId } = await connection.start(aMessage())
  // The turn is still running here, so the connect that follows must keep the runtime although its
  // browser is gone.
  for (const browser of browsers) browser.valid = () => false
  await connection.connect()
  expect(runtime.clients).toHaveLength(1)
  runtime.endTurn(threadId ?? '')
  await connection.start(aMessage())
  // The turn has ended, so the next start replaces both the browser and the runtime that was
  // launched with it.
  expect(runtime.clients.length).toBe(2)
  expect(browsers.length).toBe(2)
})

test('the runtime never gets the key of the user’s own endpoint, nor its proxy’s token on the command line', async () => {
  const { connection, runtime, world } = await aConnection()
  world.settings = { transport: 'direct', url: 'https://lab.invalid/v1', apiKey: 'lab-secret', model: 'local' }
  await connection.start(aMessage())
  const launch = runtime.client.launchedWith
  // Searches the whole launch, environment included. The two checks below concern the proxy's
  // token, which may stand in the environment but not among the config arguments.
  expect(JSON.stringify(launch)).not.toContain('lab-secret')
  expect(launch.env?.VRD_MODEL_API_KEY).toBeTruthy()
  expect(launch.config?.join()).not.toContain(launch.env?.VRD_MODEL_API_KEY)
  expect(runtime.requests('turn/start')[0]?.effort).toBeUndefined()
})

// The last column counts all runtimes launched, the first included: 1 means it was kept, 2 that it
// was replaced.
test.each([
  ['the same settings', {}, 1],
  ['a new token', { apiKey: 'newer' }, 1],
  ['other abilities', { webSearch: true }, 2],
])('the next turn with %s needs %j', async (_, settings, runtimeCount) => {
  const { connection, runtime, world, threadId } = await aRunningTurn()
  // The settings are compared for the next turn, so the first one has to be over.
  runtime.endTurn(threadId)
  world.settings = settings
  await connection.start(aMessage())
  expect(runtime.clients).toHaveLength(runtimeCount)
})

test('the model changes only when neither a turn nor a terminal runs', async () => {
  const { connection, runtime, threadId } = await aRunningTurn()
  // The running turn is caught by the first, local check, hence its message; the terminal below
  // gets past that and meets the later one.
  await expect(connection.selectModel('other')).rejects.toThrow('待确认事项')
  runtime.endTurn(threadId)
  runtime.next('thread/backgroundTerminals/list', () => ({ data: [{ processId: '1' }], nextCursor: null }))
  await expect(connection.selectModel('other')).rejects.toThrow('后台操作')

  expect(await connection.selectModel('other')).toMatchObject({ model: 'other', modelReady: true })
  await connection.start(aMessage())
  // The first entry comes from the turn that the fixture started, the second from the start after
  // the switch.
  expect(runtime.requests('turn/start').map(({ model }) => model)).toEqual(['vrd-default', 'other'])
})
