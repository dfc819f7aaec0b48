/*
 * Measures what phone access costs a running application: how much later a message submitted
 * through the phone reaches the model gateway than one sent in the window, and how long the main
 * thread is held while sessions stream beside a long list. Both figures come from one run, with
 * one signed-in page and one started session. The delay is taken first, while the 2,000 sessions
 * aren't stored yet, so their number can't weigh on it.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { Installation } from '../../support/installation.ts'
import { signIn } from '../../support/person.ts'
import { Phone } from '../../support/services/phone.ts'
import { TestServices } from '../../support/services.ts'
import { startSession, storeProject, streamAtOnce } from '../agent/running-application.ts'
import { type Figure, median } from '../measuring/figure.ts'
import { inspectable, longestStretchMs } from '../measuring/main-thread.ts'
import { duringRun, inWindow } from '../measuring/runs.ts'
import { act, untilAllEnded } from '../measuring/workbench-calls.ts'
import { msUntilGateway } from './until-gateway.ts'

const messages = 15
const storedSessions = 2000

export async function phoneFigures(): Promise<Figure[]> {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin, env: inspectable })
  const phone = new Phone(services)
  const run = installation.launch()

  async function measure(page: Page): Promise<Figure[]> {
    await signIn(page, services.trial)
    await startSession(page, installation)
    await phone.untilOnline()
    const delay = await messageDelay(page, services, phone)
    await storeProject(installation, storedSessions)
    // A catalogue that isn't there yet counts as empty. The stretch is measured only once the
    // phone lists at least as many sessions as were stored.
    while ((phone.catalog('sessions')?.length ?? 0) < storedSessions) await sleep(200)
    // The window gets all tasks once, which is part of a start, and from then on only what changes.
    await page.evaluate(() => window.desktop.browserTaskControl({ kind: 'state' }))
    const value = await longestStretchMs(installation, run, () => streamAtOnce(page, services))
    const name = 'longest stretch of the main thread with phone access, 2,000 sessions and five streaming'
    return [delay, { name, value, unit: 'ms', goal: { atMost: 50 } }]
  }

  try {
    return await duringRun(run, () => inWindow(installation, measure))
  } finally {
    await installation.remove()
    await services.close()
  }
}

/** The phone's messages come at every point between two claims. */
async function messageDelay(page: Page, services: TestServices, phone: Phone): Promise<Figure> {
  const { sessionId, projectId } = await act(page, { kind: 'snapshot' })
  const session_id = sessionId ?? ''
  const project_id = projectId ?? ''
  async function timeMessage(send: () => unknown): Promise<number> {
    const ms = await msUntilGateway(services, send)
    // The wait for the end comes after the time is taken, so it isn't part of the figure.
    await untilAllEnded(page)
    return ms
  }

  const local: number[] = []
  const remote: number[] = []
  for (let count = 0; count < messages; count++) {
    await act(page, { kind: 'draft', sessionId: session_id, text: '本机' })
    local.push(await timeMessage(() => act(page, { kind: 'send', sessionId: session_id })))
    // The pause grows by about 33 ms a round, from 0 to 467 ms, which spreads the phone's messages
    // over nearly half a second after the local turn.
    await sleep((500 * count) / messages)
    remote.push(await timeMessage(() => phone.submit({ kind: 'session.send', project_id, session_id, text: '手机' })))
  }
  const slowest = Math.max(...remote)
  const usual = median(local)
  const parts = `median ${median(remote).toFixed(0)} ms against ${usual.toFixed(0)}`
  const name = `until the gateway has it, the slowest of ${messages} messages from the phone beyond a local one (${parts})`
  // The worst remote time stands against the usual local one, so a single late message is enough
  // to miss the goal: 700 ms against a median of 50 gives 650.
  return { name, value: slowest - usual, unit: 'ms', goal: { atMost: 600 } }
}
