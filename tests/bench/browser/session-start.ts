// Two session managers on the local services. Only one has the bridge.

import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { newId, systemClock } from '../../../lib/pure/clock.ts'
import type { AgentHost } from '../../../main/agent/index.ts'
import { PlaywrightBrowserBridge } from '../../../main/browser/automation/playwright-browser-bridge.ts'
import { ResearchBrowser } from '../../../main/browser/research-browser.ts'
import type { SessionManager } from '../../../main/sessions/session-manager.ts'
import { FakeShell } from '../../../shell/fake-shell.fixture.ts'
import { openProfile } from '../../crashes/profile-services.ts'
import { steps, TestServices } from '../../support/services.ts'
import { durationMs, type Figure, median } from '../measuring/figure.ts'
import { accountKey, accountsFolder, openSessionManager } from '../measuring/session-manager.ts'
import { bundleFolder, startServer } from './automation-server.ts'

const rounds = 9

/**
 * The value is what remains of the bridged time after the other two medians are taken off. With
 * 300 ms plain, 400 ms for the server and 750 ms bridged, it is 50 ms.
 */
export async function* sessionStart(): AsyncIterable<Figure> {
  // The temporary folder can be a link, as on macOS, so its real path is used throughout.
  const root = await realpath(await mkdtemp(join(tmpdir(), 'virelo-')))
  const services = await TestServices.start()
  const plain = await aManager(join(root, 'plain'), services)
  // The factory is the only difference between the two managers; folders are separate so that they
  // share no data.
  const bridged = await aManager(join(root, 'bridged'), services, aBridge().connect)
  try {
    const samples = { plain: [] as number[], bridged: [] as number[], server: [] as number[] }
    // The three kinds take turns, so a slow spell of the machine affects them alike.
    for (let round = 0; round < rounds; round++) {
      samples.plain.push(await timeFirstToken(plain, services))
      samples.bridged.push(await timeFirstToken(bridged, services))
      samples.server.push(await timeServerStart(root))
    }
    const plainMs = median(samples.plain)
    const serverMs = median(samples.server)
    yield {
      name: `a new session's first token, beyond that without the bridge (${Math.round(plainMs)} ms) and the server's own start (${Math.round(serverMs)} ms)`,
      value: median(samples.bridged) - plainMs - serverMs,
      unit: 'ms',
      goal: { atMost: 100 },
    }
  } finally {
    // Both managers must have stopped before the services they use are closed and the folder with
    // their data is deleted.
    await Promise.all([plain.shutDown(), bridged.shutDown()])
    await services.close()
    await rm(root, { recursive: true })
  }
}

/** No tool is called, so the browser behind it is never opened. */
function aBridge(): PlaywrightBrowserBridge {
  const shell = new FakeShell()
  // Stands in for everything that only an opened browser would need. It rejects, so an unexpected
  // use shows up as an error.
  const unused = () => Promise.reject(new Error('The browser was opened'))
  const researchBrowser = new ResearchBrowser({
    shell,
    newId,
    clock: systemClock,
    accountKey: () => accountKey,
    window: shell.createWindow({ width: 1, height: 1, minWidth: 1, minHeight: 1, preload: '' }),
    storage: { load: unused, save: unused, recents: unused, recordRecent: unused },
  })
  return new PlaywrightBrowserBridge({ researchBrowser, bundleFolder, engine: unused, access: unused })
}

async function aManager(root: string, services: TestServices, playwrightFactory?: AgentHost['playwrightFactory']) {
  const userData = join(root, 'user-data')
  const project = join(root, 'project')
  // The folders are made first, as the profile is opened and the project created in them.
  await Promise.all([accountsFolder(userData), project].map(path => mkdir(path, { recursive: true })))
  const manager = openSessionManager({
    userData,
    sealer: (await openProfile(userData)).sealer,
    serviceOrigin: services.origin,
    apiKey: services.tokenFor(),
    playwrightFactory,
  })
  // Gives the later sessions a project to belong to.
  await manager.action({ kind: 'projectCreate', path: project, key: newId() })
  return manager
}

/**
 * Opens a new session for every sample, since the start of its tools is what is being measured.
 * Creating it and writing the draft come before the clock starts.
 */
async function timeFirstToken(manager: SessionManager, { model }: TestServices): Promise<number> {
  // A new token each time, so an item can match only if it comes from this answer.
  const token = newId().slice(0, 6)
  model.next([steps.say(token)])
  const sessionId = (await manager.action({ kind: 'sessionNew' })).sessionId ?? ''
  await manager.action({ kind: 'draft', sessionId, text: '你好' })
  const tookMs = await durationMs(async () => {
    // Not awaited, so the polling starts at once and can see the token while the call is still
    // running.
    const sent = manager.action({ kind: 'send', sessionId })
    while (true) {
      const { state } = await manager.action({ kind: 'snapshot' })
      // Without this, a failed turn would leave the loop polling forever.
      if (state?.error) throw new Error(state.error)
      // Returning the promise makes the sample wait for the send as well, and a send that failed
      // rejects here.
      if (state?.items.some(({ text }) => text === token)) return sent
      // A sample can be late by this pause and one snapshot. That holds with and without the
      // bridge, so it largely cancels out.
      await sleep(5)
    }
  })
  // The turn's end mustn't run into the next sample.
  await sleep(500)
  return tookMs
}

/**
 * Covers the process, the connection and the first list of tools. Closing is left out, but
 * awaited, so that no server runs on into the next sample.
 */
async function timeServerStart(folder: string): Promise<number> {
  const startedAt = performance.now()
  const server = await startServer(folder)
  const tookMs = performance.now() - startedAt
  await server.close()
  return tookMs
}
