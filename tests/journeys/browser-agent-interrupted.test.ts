/*
 * Interrupts the agent in the middle of a browser call and checks two things: that nothing of the
 * call stays behind, and that the next turn can browse again. A local site that never answers
 * keeps the call open for as long as a test needs. Each test begins such a call, ends it in some
 * way, waits for its result or its traces to settle, and then lets the agent browse once more. The
 * numbers of turns add up within one task, so an extra turn shifts those after it.
 */
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { browse, browserCall, hasSucceeded } from '../../services/model/scripts/browser-tools.ts'
import type { Work } from '../../services/model/scripts/language.ts'
import { archive } from '../../services/sites/site.ts'
import { filesBelow, letAgent } from '../support/journeys/agent-browsing.ts'
import type { Journey } from '../support/journeys/journey.ts'
import { aScientist, openSession, sendMessage, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { addressOn } from '../support/journeys/web-pages.ts'
import { signOut } from '../support/person.ts'
import { steps } from '../support/services.ts'

/** A task whose agent can be brought into the middle of a call, by a site that never answers. */
async function aTask() {
  // There is no request handler, so a request is announced by the `request` event and then left
  // open.
  const site = createServer()
  await once(site.listen(0, '127.0.0.1'), 'listening')
  // `close` alone waits for open connections, and the unanswered ones would keep the server alive.
  onTestFinished(() => site.close().closeAllConnections())
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  const { journey, folder } = await aScientist()
  const { installation, services } = journey
  await startTask(journey, folder, '你好')
  await untilTurnsEnded(journey, 1)
  const configs = () => filesBelow(`${installation.userData}/divur-accounts`, /mcp\.json$/)
  const servers = async () =>
    (await installation.processes()).filter(({ command }) => command.includes('cli.js --config'))

  async function beginCall() {
    const results: string[] = []
    // The script is resumed with the results once the call has ended, so `results` stays empty
    // while the call hangs.
    services.model.script = function* () {
      results.push(...(yield [browserCall('navigate', { url })]))
      return [steps.say('到此为止。')]
    }
    await sendMessage(journey, '打开那个网页')
    // Both start together because the listener has to be in place before the permission lets the
    // request out. Afterwards the agent is surely inside its call.
    await Promise.all([once(site, 'request'), journey.control('button', '允许本次').click()])
    const [config = ''] = await configs()
    // The endpoint is a WebSocket address; with `ws` replaced by `http`, a plain `fetch` can find
    // out whether anything still listens there.
    const endpoint = JSON.parse(await readFile(config, 'utf8')).browser.cdpEndpoint.replace('ws', 'http')
    const [server] = await servers()
    return {
      server,
      untilFailed: () => expect.poll(() => results.map(hasSucceeded)).toEqual([false]),
      async untilNothingStays() {
        // A finished call may leave none of three traces: its server process, its configuration
        // file and the endpoint into the browser.
        await expect.poll(async () => (await servers()).map(({ pid }) => pid)).not.toContain(server?.pid)
        await expect.poll(configs).not.toContain(config)
        await expect(fetch(endpoint)).rejects.toThrow()
      },
    }
  }

  async function browseAgain(): Promise<void> {
    const opened = await letAgent(journey, () => browse('navigate', { url: addressOn(journey, archive) }))
    expect(opened).toContain('全部数据集')
  }
  return { journey, beginCall, browseAgain }
}

async function switchTools({ page }: Journey, agentBrowserToolsEnabled: boolean): Promise<void> {
  const saved = await page.evaluate(
    async patch => {
      // The change has to name the revisions it is based on, so they are read just before. A
      // failed read is returned and fails the expectation below.
      const current = await window.desktop.appSettings(undefined)
      if (!current.ok) return current
      const { accountRevision, settings } = current.value
      return window.desktop.appSettings({ accountRevision, revision: settings.revision, patch })
    },
    { agentBrowserToolsEnabled },
  )
  expect(saved).toMatchObject({ ok: true })
}

test('a call ends with its server, its turn, the setting or the account, and leaves nothing behind', async () => {
  const { journey, beginCall, browseAgain } = await aTask()
  const killed = await beginCall()
  killed.server?.kill()
  await killed.untilFailed()
  // Turns count from the greeting in `aTask`, which is 1. This call is 2 and the browsing after it
  // 3, so the stopped call is 4 and the switched-off one 6.
  await untilTurnsEnded(journey, 2)
  await browseAgain()

  const stopped = await beginCall()
  await journey.control('button', '停止执行').click()
  await stopped.untilNothingStays()
  await untilTurnsEnded(journey, 4)
  await browseAgain()

  const switchedOff = await beginCall()
  await switchTools(journey, false)
  await switchedOff.untilFailed()
  await untilTurnsEnded(journey, 6)
  // While the setting is off, a new turn's call must be refused too, and not only the one that was
  // running.
  const refused = await letAgent(journey, function* (): Work<string[]> {
    return yield [browserCall('snapshot')]
  })
  expect(refused.map(hasSucceeded)).toEqual([false])
  await switchedOff.untilNothingStays()
  await switchTools(journey, true)
  await browseAgain()

  const signedOut = await beginCall()
  await signOut(journey.page)
  await signedOut.untilNothingStays()
})

test('the next turn can browse after a reload of the window, and after a kill of Chromium or the application', async () => {
  const { journey, beginCall, browseAgain } = await aTask()
  async function reopenTask(turns: number): Promise<void> {
    await openSession(journey, '你好')
    await untilTurnsEnded(journey, turns)
    // Nothing is opened first, so the snapshot must show the archive page that this task had
    // before the interruption. It also takes a turn, which is why the expected number grows by one
    // each time.
    expect(await letAgent(journey, () => browse('snapshot'))).toContain('全部数据集')
  }
  await browseAgain()
  // The running turn loses only its call, and goes on to its answer.
  const reloaded = await beginCall()
  await journey.page.reload()
  await reloaded.untilFailed()
  await reopenTask(3)
  await journey.page.getByText('到此为止。').waitFor()

  await journey.installation.killChromium()
  await journey.findWindow()
  await reopenTask(4)

  await journey.kill()
  await journey.start()
  await reopenTask(5)
  // The configurations of the interrupted runs must be gone, leaving just that of the latest one.
  expect(await filesBelow(journey.installation.userData, /mcp\.json$/)).toHaveLength(1)
})
