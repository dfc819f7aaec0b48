import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import type { Page } from 'playwright-core'
import { WebSocket } from 'ws'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { allSamples } from '../../services/trial-account.ts'
import { Installation } from '../support/installation.ts'
import { signIn } from '../support/person.ts'
import { TestServices, traceHeaders } from '../support/services.ts'
import { type Bench, durationMs, type Figure, median } from './measuring/figure.ts'
import { cpuPercentDuring } from './measuring/process-costs.ts'
import { duringRun, inWindow } from './measuring/runs.ts'

const path = '/v1/usage/limits'
const rounds = 20
const requestsPerRound = 100
/** Chromium tidies up after a start for most of a minute. */
const settleMs = 60_000
const idleMs = 90_000

const bench: Bench = async function* () {
  const services = await TestServices.start({ samples: allSamples })
  const installation = await Installation.create({ serviceOrigin: services.origin })
  // What the phone's access costs is in the bench of remote access.
  async function signInWithoutPhone(page: Page) {
    await signIn(page, services.trial)
    await page.evaluate(() => window.desktop.device({ kind: 'disable' }))
  }
  try {
    await duringRun(installation.launch(), () => inWindow(installation, signInWithoutPhone))
    installation.launch()
    // First, since tidying up after the thousands of requests below would count as work.
    yield* idleCost(installation, services)
    yield await requestOverhead(installation, services)
    yield await inWindow(installation, page => changeDelay(page, services))
  } finally {
    await installation.remove()
    await services.close()
  }
}

export default bench

/** The rounds alternate, so that whatever else the machine does weighs on all three alike. */
async function requestOverhead(installation: Installation, services: TestServices): Promise<Figure> {
  const socket = await connectToWindow(installation)
  const bareClient = startBareClient(services)
  const samples = { whole: [] as number[], bare: [] as number[], empty: [] as number[] }
  for (let round = -rounds; round < rounds; round++) {
    bareClient.postMessage(requestsPerRound)
    const [bare] = await once(bareClient, 'message')
    const { whole, empty } = await evaluate(socket, `(${timeInWindow})('${path}', ${requestsPerRound})`)
    if (round < 0) continue
    samples.bare.push(...bare)
    samples.whole.push(...whole)
    samples.empty.push(...empty)
  }
  socket.close()
  await bareClient.terminate()
  const whole = median(samples.whole)
  const bare = median(samples.bare)
  const empty = median(samples.empty)
  const parts = `${whole.toFixed(2)} ms against ${bare.toFixed(2)} + ${empty.toFixed(2)}`
  const name = `a business request beyond a bare one and two empty bridge calls (${parts})`
  return { name, value: whole - bare - empty, unit: 'ms', goal: { atMost: 1 } }
}

/** The driver is told of every frame on the bridge, and would keep the services, which run in this process, waiting. */
async function connectToWindow({ userData }: Installation): Promise<WebSocket> {
  const [port] = (await readFile(join(userData, 'chromium/DevToolsActivePort'), 'utf8')).split('\n')
  const targets: Record<string, string>[] = await (await fetch(`http://127.0.0.1:${port}/json`)).json()
  const socket = new WebSocket(targets.find(({ url }) => url?.endsWith('/index.html'))?.webSocketDebuggerUrl ?? '')
  await once(socket, 'open')
  return socket
}

async function evaluate(socket: WebSocket, expression: string) {
  const params = { expression, awaitPromise: true, returnByValue: true }
  socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }))
  const { result, exceptionDetails } = JSON.parse(String((await once(socket, 'message'))[0])).result
  if (exceptionDetails) throw new Error(result.description)
  return result.value
}

/** Runs in the page, and makes the two calls that the window's request layer makes. */
async function timeInWindow(path: string, count: number) {
  const { desktop } = window
  const durations = { whole: [] as number[], empty: [] as number[] }
  for (let done = 0; done < count; done++) {
    const start = performance.now()
    const snapshot = await desktop.snapshot()
    const reply = await desktop.businessRequest({
      method: 'GET',
      path,
      revision: snapshot.ok ? snapshot.value.account.revision : undefined,
      requestId: crypto.randomUUID(),
      context: { retryCount: 0, visible: true, online: true },
    })
    if (!reply.ok || reply.value.status !== 200) throw new Error(JSON.stringify(reply))
    JSON.parse(new TextDecoder().decode(reply.value.bytes))
    const middle = performance.now()
    await desktop.desktopPresence()
    await desktop.desktopPresence()
    durations.whole.push(middle - start)
    durations.empty.push(performance.now() - middle)
  }
  return durations
}

/** On a thread of its own, since the services run on this one and the application's requests have to cross over too. */
function startBareClient(services: TestServices): Worker {
  const headers = { ...traceHeaders(), authorization: `Bearer ${services.tokenFor()}` }
  const program = `
    const { parentPort, workerData: { url, headers } } = require('node:worker_threads')
    parentPort.on('message', async count => {
      const durations = []
      while (durations.length < count) {
        const start = performance.now()
        const response = await fetch(url, { headers })
        if (!response.ok) throw new Error(await response.text())
        await response.json()
        durations.push(performance.now() - start)
      }
      parentPort.postMessage(durations)
    })`
  return new Worker(program, { eval: true, workerData: { url: `${services.origin}/api${path}`, headers } })
}

/** One change follows the other at once, so each also waits out the feed's pause between two polls. */
async function changeDelay(page: Page, services: TestServices): Promise<Figure> {
  let heard = deferred()
  await page.exposeFunction('hear', () => heard.resolve())
  await page.evaluate('void desktop.onBusinessChanges(event => event.page?.items.length && hear())')
  const delays = []
  for (let change = 0; change < 20; change++) {
    heard = deferred()
    services.publishChange('drive')
    delays.push(await durationMs(() => heard.promise))
  }
  const name = 'the slowest of 20 changes, from the services to the window'
  return { name, value: Math.max(...delays), unit: 'ms', goal: { atMost: 1000 } }
}

async function* idleCost(installation: Installation, services: TestServices): AsyncGenerator<Figure> {
  await sleep(settleMs)
  const requestsBefore = services.requests().length
  yield {
    name: 'idle, all its processes use',
    value: await cpuPercentDuring(installation, idleMs),
    unit: '% of a core',
    goal: { atMost: 0.5 },
  }

  const paths = services
    .requests()
    .slice(requestsBefore)
    .map(request => request.path)
  const polls = /changes$|\/billing\/notices\/claim$|\/hosts\/register$|\/cloud-computers\//
  // The notices are read anew every minute, and the heartbeat is sent.
  const reports = /\/client\/(release-policy|announcements)$|\/observability\//
  const unpolled = paths.filter(path => !polls.test(path) && !reports.test(path))
  // The window reads its badge every 30 s and the notifier the tray's after a minute, in case a change was missed.
  // The registration has the session checked again when the last check is 30 s old.
  const routine = unpolled.filter(path => /\/(unread-summary|auth\/me)$/.test(path)).length
  yield { name: 'idle for 90 s, unread summaries and session checks', value: routine, unit: '', goal: { atMost: 9 } }
  const name = 'idle for 90 s, other requests than those, polls, billing claims, the registration, notices and reports'
  yield { name, value: unpolled.length - routine, unit: '', goal: { atMost: 0 } }
}
